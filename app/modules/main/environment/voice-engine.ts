// Where the voice-cloning engine lies, and whether it is there and complete.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { getDepsBase } from '../data/vqr-root';
import { getPythonScriptsDir } from '../processes/env-py';
import { spawnAsyncCollect } from '../processes/spawn-async';

const VERIFY_MS = 60_000;

export const _cosyVenvBase = () => join(getDepsBase(), 'cosyvoice');
/** The engine's own Python, apart from the program's. */
export const _cosyVenvPython = () => join(_cosyVenvBase(), 'venv', 'Scripts', 'python.exe');
export const _cosyEngineScript = () => join(getPythonScriptsDir(), 'cosyvoice_engine.py');
export const cosySource = () => join(_cosyVenvBase(), 'src', 'CosyVoice');

interface Verdict {
  ready?: boolean;
  summary?: { missing_pkgs?: string[]; missing_files?: string[]; missing_submodules?: string[] };
}

/** The last line that holds one; progress may stand before it. */
function verdictIn(output: string): Verdict | undefined {
  const records = output.split('\n').filter(line => line.trim().startsWith('{'));
  return records
    .reverse()
    .map(line => attempt(() => JSON.parse(line) as Verdict))
    .find(Boolean);
}

/** The engine says for itself what it lacks; files alone prove nothing. */
export async function checkVoiceEngine(): Promise<{ ok: boolean; ready: boolean; detail: string }> {
  const python = _cosyVenvPython();
  if (!existsSync(python)) return { ok: false, ready: false, detail: 'venv 未就绪' };

  const { status, stdout } = await spawnAsyncCollect(python, [_cosyEngineScript(), 'verify'], {
    timeout: VERIFY_MS,
    env: { ...process.env, COSYVOICE_SRC: cosySource() },
  });
  // Without an exit code the time ran out.
  const verdict = status === undefined ? undefined : verdictIn(stdout);
  if (!verdict) {
    const detail = '⚠️ 检测未通过（推理代码/依赖可能缺，请点⬇继续下载或🔍深度校验）';
    return { ok: true, ready: false, detail };
  }
  if (verdict.ready) return { ok: true, ready: true, detail: '已就绪' };
  const { missing_pkgs = [], missing_files = [], missing_submodules = [] } = verdict.summary ?? {};
  const missing = [...missing_pkgs, ...missing_files, ...missing_submodules];
  return { ok: true, ready: false, detail: `缺：${missing.join('、') || '看深度校验'}` };
}
