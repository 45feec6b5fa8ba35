// Request channels: the project brain's git console. Every request gets an answer, whatever fails.
import type { ChangeReply } from '../../../channels/brain-git';
import type { Refusal } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import type * as BrainGit from '../brain/git/brain-git';
import type * as BrainGitOps from '../brain/git/brain-git-ops';
import { _validateRoot } from './brain-exfil-ipc';
import type { HandlerDeps } from './deps';

export function register({ channels }: HandlerDeps): void {
  channels.handle('brain-git-overview', (_event, project) =>
    answer(project, loadReads, 'GIT 模块不可用（brain-git 缺失）', (git, root) => git.overview(root)),
  );
  channels.handle('brain-git-status', (_event, project) =>
    answer(project, loadReads, NO_READS, (git, root) => git.status(root)),
  );
  channels.handle('brain-git-log', (_event, project, limit) =>
    answer(project, loadReads, NO_READS, (git, root) => git.log(root, limit)),
  );
  channels.handle('brain-git-diff', (_event, project, opts) =>
    answer(project, loadReads, NO_READS, (git, root) => git.diff(root, opts ?? {})),
  );
  channels.handle('brain-git-ops', (_event, project, payload) =>
    answer(project, loadWrites, 'GIT 写模块不可用（brain-git-ops 缺失）', (git, root) => {
      const request = isRecord(payload) ? payload : {};
      const action = String(request['action'] ?? '').trim();
      if (Object.hasOwn(ACTIONS, action)) return ACTIONS[action]!(git, root, request);
      const available = Object.keys(ACTIONS).join(' / ');
      return { ok: false, error: `未知操作：${action || '(空)'} —— 可用：${available}` };
    }),
  );
}

const NO_READS = 'GIT 模块不可用';

// Loaded by the first request: were one missing, the other channels of the group would still be there.
const loadReads = () => require('../brain/git/brain-git') as typeof BrainGit;
const loadWrites = () => require('../brain/git/brain-git-ops') as typeof BrainGitOps;

type Action = (
  git: typeof BrainGitOps,
  root: string,
  request: Record<string, unknown>,
) => Promise<ChangeReply>;

const ACTIONS: Record<string, Action> = {
  commit: (git, root, { message, files, manual }) =>
    git.commit(root, { message, files, namesFromTop: true, manual }),
  discardFile: (git, root, { file }) => git.discardFile(root, file),
  discardAll: (git, root, { confirm }) => git.discardAll(root, { confirm }),
  rollback: (git, root, { hash, confirm }) => git.rollback(root, { hash, confirm }),
};

async function answer<Layer, Reply>(
  project: unknown,
  load: () => Layer,
  missing: string,
  act: (layer: Layer, root: string) => Reply | Promise<Reply>,
): Promise<Reply | Refusal> {
  const fail = (error: string): Refusal => ({ ok: false, error });
  try {
    const checked = _validateRoot(pathOf(project));
    if (!checked.ok) return fail(checked.error);
    const layer = attempt(load);
    if (!layer) return fail(missing);
    return (await act(layer, checked.real)) ?? fail('无返回（内部错误）');
  } catch (error) {
    return fail(messageOf(error).slice(0, 200));
  }
}

/** Pages send the path or their record of the project, older ones with another name for it. */
const pathOf = (project: unknown) =>
  isRecord(project) ? (project['rootPath'] ?? project['root_path']) : project;
