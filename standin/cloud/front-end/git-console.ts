// The git console of the cockpit: what is uncommitted, what was committed, and buttons to change either.
import type { Diff, Overview } from '../../../app/modules/main/brain/git/brain-git';
import { desktop } from './desktop';
import { VQDialog } from './dialogs';
import { create } from './dom';
import { plain } from './result-view';

interface Answer {
  ok: boolean;
  error?: string;
  /** Nothing has happened yet: the user is to be asked first. */
  needConfirm?: boolean;
  detail?: string;
  message?: string;
}

export function createGitConsole(root: string, onChange: () => void): HTMLElement {
  const summary = create('span', { className: 'faint' });
  const outcome = create('p', { className: 'faint' });
  const changes = create('div', { className: 'git-list' });
  const commits = create('div', { className: 'git-list' });
  const patch = create('pre', { hidden: true });
  const message = create('input', { placeholder: '说明这次改了什么' });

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
    const reply = (await desktop.brainGitOverview(root)) as Overview | Answer;
    if (!('isRepo' in reply)) {
      summary.textContent = reply.error ?? '';
      return;
    }
    const { isRepo, branch, status, log, error = '不是 git 仓库' } = reply;
    summary.textContent = isRepo ? `${branch} · ${status?.total ?? 0} 个改动` : error;
    changes.replaceChildren(
      ...(status?.files ?? []).map(({ path, code }) =>
        lineOf(
          code,
          path,
          button('对比', () => compare({ file: path })),
          button('丢弃', () => act({ action: 'discardFile', file: path })),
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
    const { diff, note } = (await desktop.brainGitDiff(root, options)) as Diff;
    patch.hidden = false;
    patch.textContent = [note, diff].filter(Boolean).join('\n\n');
  }

  async function act(payload: object): Promise<void> {
    const answer = (await desktop.brainGitOps(root, payload)) as Answer;
    if (answer.needConfirm) {
      if (await VQDialog.confirm(plain(answer.error))) await act({ ...payload, confirm: true });
      return;
    }
    outcome.className = answer.ok ? 'faint' : 'failure';
    outcome.textContent = answer.ok ? (answer.detail ?? `已提交：${answer.message}`) : plain(answer.error);
    if (answer.ok) message.value = '';
    patch.hidden = true;
    onChange();
    await refresh();
  }

  refresh();
  return create(
    'div',
    { className: 'git-console' },
    create('div', { className: 'row' }, create('h4', {}, 'Git'), summary, button('刷新', refresh)),
    changes,
    create(
      'div',
      { className: 'row' },
      message,
      button('提交', () => act({ action: 'commit', message: message.value }), 'primary'),
      button('全部丢弃', () => act({ action: 'discardAll' })),
    ),
    outcome,
    patch,
    create('h4', {}, '提交记录'),
    commits,
  );
}
