// Shows the cockpit the user's own brain files, which hold for every project, and whether the rules of the cloud service
// can be reached. Hands the user's login to the brain's other programs.
import { existsSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { BrainFile } from '../../../../ai/tools/brain-paths';
import type { Fetched } from '../../../../ai/tools/cloud-brain';
import type { Opened } from '../../../channels/brain';
import type { BrainFileItem, CloudStatus, UserFilesView } from '../../../channels/cockpit';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { makeFolder } from '../files/make-folder';
import { replaceFile } from '../files/replace-file';
import { countAssertions, countBullets, ownTextOf, withoutComments } from './brain-text';
import { mayHoldLogin } from './git/run-files';
import { knownPaths, ownKitTool } from './kit';
import { openWith } from './open-brain-file';
import { userBrainDir } from './user-brain';

export function view(): UserFilesView {
  try {
    const dir = userBrainDir();
    if (dir) return { available: true, dir, files: knownPaths().userGlobalFiles(dir).map(itemOf) };
  } catch {
    // The cockpit shows the rest.
  }
  return { available: false, files: [] };
}

function itemOf({ key, title, desc, file }: BrainFile): BrainFileItem {
  const text = existsSync(file) ? attempt(() => readFileSync(file, 'utf8'), '') : '';
  const items = countBullets(withoutComments(text));
  const assertions = key === 'assertions' && { ...countAssertions(text), total: items };
  return { key, title, desc, path: file, ...ownTextOf(text), items, ...assertions };
}

export function open(key: string): Opened {
  const dir = userBrainDir();
  if (!dir) return { ok: false, error: '未找到用户级目录' };
  try {
    const entry = knownPaths()
      .userGlobalFiles(dir)
      .find(candidate => candidate.key === key);
    if (!entry) return { ok: false, error: `未知文件: ${key}` };
    return openWith(entry.file, `# ${entry.title}\n\n`);
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

/** What the page tells of the user's login with each poll. */
export interface AuthHint {
  /** Only `false` itself says that the user has logged out. */
  loggedIn?: unknown;
  token?: string;
  projectRoot?: string;
}

/** Asks the service, unless `probe` is false. The answer never holds the login. */
export async function cloudStatus(
  hint: AuthHint,
  probe?: boolean,
  projectRoot?: string,
): Promise<CloudStatus> {
  try {
    const cloud = ownKitTool('cloud-brain');
    if (!cloud) throw new Error('找不到 ai/tools/cloud-brain');
    const loggedIn = Boolean(hint.loggedIn);
    if (hint.token) cloud.setToken(hint.token);
    const root = projectRoot || hint.projectRoot || process.env['VQR_PROJECT_ROOT'];
    if (root) await handOver(hint, root).catch(() => {});

    const { hasToken, configured, base, lastError } = cloud.status();
    const known = { hasToken, configured, loggedIn, base, lastError };
    if (!loggedIn || !hasToken) return { state: 'needLogin', ...known, fetched: null };
    if (probe === false) return { state: lastError ? 'offline' : 'connected', ...known, fetched: null };
    const rules = await cloud.fetch('rules', { timeoutMs: 6000 });
    return { state: rules.ok ? 'connected' : 'offline', ...known, fetched: summaryOf(rules) };
  } catch (error) {
    const nothing = { hasToken: false, configured: false, loggedIn: false };
    return { state: 'offline', ...nothing, lastError: messageOf(error) };
  }
}

const summaryOf = ({ ok, version, text }: Fetched) => ({
  ok,
  version: version ?? null,
  bytes: text?.length ?? 0,
});

/** Programs outside the desktop read the login from the project's brain folder. */
async function handOver({ loggedIn, token }: AuthHint, root: string): Promise<void> {
  const file = join(root, '.vqr', '.mcp-token');
  if (!token) {
    if (loggedIn === false) await rm(file, { force: true });
    return;
  }
  if (!(await mayHoldLogin(root))) return;
  makeFolder(dirname(file));
  await replaceFile(file, token, { mode: 0o600 });
}
