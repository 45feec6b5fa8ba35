// Runs the voice-cloning engine: each operation is a process of its own that answers with one JSON record.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Answer } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { _cosyEngineScript, _cosyVenvPython, cosySource } from '../environment/voice-engine';
import { getPythonScriptsDir, type PythonRun, runPython } from '../processes/env-py';
import type { RunOptions } from '../processes/run-child';

/**
 * Versions that pip keeps to, also where it builds a package: older releases heed the one variable there, newer ones the
 * other. An address, since pip takes a path with a space for two.
 */
function pipConstraints() {
  const { href } = pathToFileURL(join(getPythonScriptsDir(), 'cosyvoice-constraints.txt'));
  return { PIP_CONSTRAINT: href, PIP_BUILD_CONSTRAINT: href };
}

/** The engine's own Python, for package work too. `onData` sees every piece of output as raw bytes. */
export async function _spawnVenvPy(
  args: readonly string[],
  timeoutMs?: number,
  onData?: RunOptions['onData'],
): Promise<PythonRun> {
  const python = _cosyVenvPython();
  if (!existsSync(python)) {
    return { code: -1, out: '', err: 'venv python 不存在（请先到环境面板安装 CosyVoice 3）' };
  }
  return runPython(python, args, {
    env: {
      PYTHONUNBUFFERED: '1',
      PYTHONIOENCODING: 'utf-8',
      COSYVOICE_SRC: cosySource(),
      ...pipConstraints(),
    },
    timeoutMs: timeoutMs || 15_000,
    onData,
  });
}

/** The record counts whatever the exit code, and also after the time limit. */
export async function _runCosyEngine<Content = object>(
  args: readonly string[],
  timeoutMs = 60_000,
): Promise<Answer<Content>> {
  if (!existsSync(_cosyVenvPython())) {
    return { success: false, error: 'CosyVoice 3 未安装（请先到环境面板安装）' };
  }
  const { out, err } = await _spawnVenvPy([_cosyEngineScript(), ...args], timeoutMs);
  const [record = ''] = /\{.*\}/s.exec(out) ?? [];
  const reply = attempt(() => JSON.parse(record) as Answer<Content>);
  return reply ?? { success: false, error: (err || out).slice(0, 400) || '引擎无返回' };
}
