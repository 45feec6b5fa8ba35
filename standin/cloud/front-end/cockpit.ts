// The cockpit: what the desktop tells of the project in the workspace, asked again and again while it is open.
import type { Cockpit, PipelineSignals } from '../../../app/channels/cockpit';
import { currentConversation, propose } from './conversations';
import { desktop } from './desktop';
import { create, iconButton } from './dom';
import { createGitConsole } from './git-console';
import { details } from './result-view';

const POLL_MS = 5000;

/** In the order of the work. */
const SIGNALS: [keyof PipelineSignals, string][] = [
  ['skills', '技能'],
  ['voucher', '预案'],
  ['quality', '注释'],
  ['selfcheck', '自检'],
  ['changelog', '变更日志'],
  ['docs', '文档'],
  ['memory', '记忆'],
  ['gate', '闸门'],
  ['commit', '提交'],
  ['deploy', '部署'],
];
const CLOUD_STATES = { connected: '已连接', offline: '离线', needLogin: '需要登录' };

const section = (title: string, ...lines: (Node | string)[]) =>
  create('section', {}, create('h4', {}, title), ...(lines.length > 0 ? lines : ['没有']));
const line = (text: string) => create('p', {}, text);

/** Only a tool does it, which asks and answers in the conversation. */
const createRepository = () =>
  create(
    'button',
    {
      type: 'button',
      onclick: event => {
        (event.currentTarget as HTMLElement).closest('dialog')!.close();
        propose({ tool: 'git_init', params: { confirmed: true } });
      },
    },
    '补建仓库…',
  );

function view(cockpit: Cockpit): HTMLElement[] {
  const { pipeline, sessions, telemetry, blocked, unauthorized, memory, plugs, cloudStatus } = cockpit;
  const signals = SIGNALS.map(([key, name]) => {
    const signal = create('span', { className: 'signal' }, name);
    signal.dataset['on'] = String(pipeline[key] ?? 'unknown');
    return signal;
  });
  const hints = [
    cockpit.gitHint,
    cockpit.legacyHint,
    cockpit.runtimeStale.hint,
    cockpit.skipWarn && `改了代码，但今天还没有预案：${cockpit.skipFiles.join('、')}`,
    unauthorized.total > 0 && `${unauthorized.files} 个文件在没有开工锁时被改过`,
  ].filter(hint => typeof hint === 'string');
  const lanes = (sessions.sessions ?? []).map(({ task, done, total, current_name, locked }) =>
    line(`${locked ? '🔒 ' : ''}${task} · ${done}/${total} · ${current_name}`),
  );
  const events = [...blocked, ...telemetry]
    .slice(0, 6)
    .map(({ detail, event }) => line(detail ?? event ?? ''));
  const agents = plugs.filter(({ installed }) => installed).map(({ name }) => name);
  return [
    section(
      '今天',
      create('div', { className: 'signals' }, ...signals),
      ...hints.map(line),
      ...(cockpit.gitHint?.includes('补建仓库') ? [createRepository()] : []),
    ),
    section('会话', ...lanes),
    section('动态', ...events),
    section('记忆', ...memory.slice(0, 6).map(line)),
    section(
      '连接',
      line(`云端规则${CLOUD_STATES[cloudStatus.state]}；${agents.join('、') || '没有智能体'}已接入`),
    ),
    details('完整回复', cockpit),
  ];
}

export function openCockpit(): void {
  const root = localStorage.getItem('workspace_dir') ?? '';
  const overview = create(
    'div',
    { className: 'overview' },
    root ? '正在读取…' : '先在输入框下面选择工作区。它的进度、记忆和提交显示在这里。',
  );
  const box = create(
    'dialog',
    { className: 'message-box cockpit' },
    create(
      'header',
      { className: 'row' },
      create('h3', {}, '驾驶舱'),
      create('span', { className: 'faint' }, root),
      iconButton('close', '关闭驾驶舱', () => box.close()),
    ),
    overview,
    Boolean(root) && createGitConsole(root, show),
  );

  async function show(): Promise<void> {
    if (!root) return;
    const hint = {
      sessionId: currentConversation().id,
      loggedIn: true,
      token: localStorage.getItem('auth_token'),
    };
    const reply = await desktop.brainPanelStatus(root, hint);
    const isOpen = overview.querySelector('details')?.open ?? false;
    overview.replaceChildren(...(reply.ok ? view(reply) : [reply.error]));
    const whole = overview.querySelector('details');
    if (whole) whole.open = isOpen;
  }

  document.body.append(box);
  box.showModal();
  const polling = setInterval(show, POLL_MS);
  box.onclose = () => {
    clearInterval(polling);
    box.remove();
  };
}
