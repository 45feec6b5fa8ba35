// Linux only: it needs Python.
import { delimiter } from 'node:path';
import { expect, it, vi } from 'vitest';
import { _spawnPython, getPythonScriptsDir, spawnEnvPy } from '../../../../app/modules/main/processes/env-py';
import { exceedTimeLimit } from '../../../time-limit';

const environment =
  'import os; print([os.environ.get(n) for n in ("PYTHONPATH", "PYTHONUNBUFFERED", "PROXY")])';

it('gives Python the scripts folder first and the extra variables on top', async () => {
  vi.stubEnv('PYTHONPATH', '/other');
  const seen: string[] = [];
  const run = await spawnEnvPy(['-c', environment], 0, { PROXY: 'p' }, piece => {
    seen.push(piece.toString());
    throw new Error('a listener that fails');
  });
  const out = `['${getPythonScriptsDir()}${delimiter}/other', '1', 'p']`;
  expect(run).toEqual({ code: 0, out, err: '' });
  expect(seen.join('')).toBe(`${out}\n`);
});

it.each([
  ['spawnEnvPy', spawnEnvPy, '超时'],
  ['_spawnPython', _spawnPython, '超时(6000ms)'],
])('%s answers what came until the time was up', async (_name, run, err) => {
  const script =
    'import sys, time; print("so far", flush=True); print("noise", file=sys.stderr); open(sys.argv[1], "w"); time.sleep(60)';
  const result = await exceedTimeLimit(6000, file => run(['-c', script, file], 6000));
  expect(result).toEqual({ code: -1, out: 'so far\n', err });
});

it('reports a machine without Python', async () => {
  vi.stubEnv('PATH', '/nowhere');
  expect(await _spawnPython(['-V'])).toMatchObject({ code: -1, err: expect.stringContaining('ENOENT') });
  vi.unstubAllEnvs();
});
