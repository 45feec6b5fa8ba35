// The git console of the cockpit: what is uncommitted, what was committed, and buttons to change either.
import type { ChangeReply } from '../../../app/channels/brain-git';
import { desktop } from './desktop';
import { VQDialog } from './dialogs';
import { create } from './dom';
import { plain } from './result-view';

const outcomeOf = (change: Extract<ChangeReply, { ok: true }>) =>
  'detail' in change ? change.detail : `已提交：${change.message}`;

/** Here a button says it. */
const FOR_PROGRAMS = '确认请传 confirm:true。';

/** `showOverview` also lets the program know a project that is new to it: before, it tells nothing of the repository. */
export function createGitConsole(root: string, showOverview: () => Promise<void>): HTMLElement {
  const summary = create('span', { className: 'faint' });
  const outcome = create('p', { className: 'faint' });
  const changes = create('div', { className: 'git-list' });
  const commits = create('div', { className: 'git-list' });
  const patch = create('pre', { hidden: true });
  const commit = () => act({ action: 'commit', message: message.value });
  const message = create('input', {
    placeholder: '说明这次改了什么',
    onkeydown: ({ key, isComposing }) => {
      if (key === 'Enter' && !isComposing) commit();
    },
  });

  const button = (text: string, onclick: () => unknown, className = 'quiet') =>
    create('button', { type: 'button', className, onclick }, text);
  const lineOf = (code: string, text: string, ...buttons: HTMLElement[]) =>
    create(
      'div',
      { className: 'row' },
      create('code', {}, code),
      create('span', { title: text }, text),
      ...buttons,
    );

  async function refresh(): Promise<void> {
    const reply = await desktop.brainGitOverview(root);
    if (!('isRepo' in reply)) {
      summary.textContent = reply.error;
      return;
    }
    const { isRepo, branch, status, log, error = '不是 git 仓库' } = reply;
    summary.textContent = isRepo ? `${branch} · ${status?.total ?? 0} 个改动` : error;
    changes.replaceChildren(
      ...(status?.files ?? []).map(({ path, code, untracked }) =>
        lineOf(
          code,
          path,
          button('对比', () => compare({ file: path })),
          button('丢弃', () => discard(path, untracked)),
        ),
      ),
    );
    commits.replaceChildren(
      ...(log?.commits ?? []).map(({ hash, subject }) =>
        lineOf(
          hash,
          subject,
          button('对比', () => compare({ hash })),
          button('回滚', () => act({ action: 'rollback', hash })),
        ),
      ),
    );
  }

  async function compare(options: object): Promise<void> {
    const reply = await desktop.brainGitDiff(root, options);
    patch.hidden = false;
    patch.textContent =
      'diff' in reply ? [reply.note, reply.diff].filter(Boolean).join('\n\n') : plain(reply.error);
  }

  async function discard(file: string, isNew: boolean): Promise<void> {
    const message = isNew
      ? `「${file}」从来没有提交过，会从磁盘上删除，无法恢复。`
      : `「${file}」会回到上次提交的样子，之后的改动无法恢复。`;
    if (await VQDialog.confirm(message, { title: '丢弃改动？', okText: '丢弃' }))
      await act({ action: 'discardFile', file });
  }

  async function act(payload: object): Promise<void> {
    const answer = await desktop.brainGitOps(root, payload);
    if ('needConfirm' in answer) {
      if (await VQDialog.confirm(plain(answer.error).replace(FOR_PROGRAMS, '')))
        await act({ ...payload, confirm: true });
      return;
    }
    outcome.className = answer.ok ? 'faint' : 'failure';
    outcome.textContent = answer.ok ? outcomeOf(answer) : plain(answer.error);
    if (answer.ok) message.value = '';
    patch.hidden = true;
    showOverview();
    await refresh();
  }

  showOverview().then(refresh);
  return create(
    'div',
    { className: 'git-console' },
    create('div', { className: 'row' }, create('h4', {}, 'Git'), summary, button('刷新', refresh)),
    changes,
    create(
      'div',
      { className: 'row' },
      message,
      button('提交', commit, 'primary'),
      button('全部丢弃', () => act({ action: 'discardAll' })),
    ),
    outcome,
    patch,
    create('h4', {}, '提交记录'),
    commits,
  );
}
