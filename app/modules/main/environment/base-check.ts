// Looks whether the program has what it needs itself: Python, its packages and its own, and the resident Python process.
import type { BaseEnvironment, Finding, PackagesFinding } from '../../../channels/environment';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { NPM_DEPS, PY_DEPS, type PythonRun, spawnEnvPy } from '../processes/env-py';
import { missingNpmDeps } from './npm-env';

/** The client of the resident Python process. */
export type PythonBridge = Pick<typeof import('../processes/py_bridge'), 'isReady' | 'start' | 'send'>;

const VERSION_MS = 5000;
const LIST_MS = 15_000;
const PING_MS = 5000;

/** Python runs by its name, which nothing may have, or only Windows' own pointer to the Store. */
const describeRun = ({ out, err }: PythonRun) =>
  /ENOENT$|Microsoft Store/.test(out + err) ? '未安装' : out || err;

/** Without a client there is no process either. */
async function checkPyBridge(bridge: PythonBridge | undefined): Promise<Finding> {
  if (!bridge) return { ok: false, detail: '未启动' };
  if (bridge.isReady()) return { ok: true, detail: '运行中' };
  try {
    await bridge.start();
    await bridge.send('ping', {}, PING_MS);
    return { ok: true, detail: '已启动' };
  } catch (error) {
    return { ok: false, detail: messageOf(error, '启动失败') };
  }
}

/** What Python can't list counts as missing. */
async function missingPyDeps(): Promise<string[]> {
  const { out } = await spawnEnvPy(['-m', 'pip', 'list', '--format=json'], LIST_MS);
  const installed =
    attempt(() => (JSON.parse(out) as { name: string }[]).map(({ name }) => name.toLowerCase())) ?? [];
  return PY_DEPS.filter(name => !installed.includes(name.toLowerCase()));
}

const packages = (all: string[], missing: string[]): PackagesFinding => ({
  ok: missing.length === 0,
  missing,
  total: all.length,
});

/** `describe` makes Python's entry of whether it runs and what it says. */
export async function checkBase<Python extends { ok: boolean }>(
  bridge: PythonBridge | undefined,
  describe: (ok: boolean, said: string) => Python,
): Promise<BaseEnvironment<Python>> {
  const version = await spawnEnvPy(['--version'], VERSION_MS);
  const findings = {
    python: describe(version.code === 0, describeRun(version)),
    pip_deps: packages(PY_DEPS, await missingPyDeps()),
    npm_deps: packages(NPM_DEPS, missingNpmDeps()),
    py_bridge: await checkPyBridge(bridge),
  };
  return { ...findings, all_ok: Object.values(findings).every(({ ok }) => ok) };
}
