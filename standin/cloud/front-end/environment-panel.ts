// The environment panel: what the machine has and lacks, one line a component, with buttons to change it.
import type { EnvironmentStatus } from '../../../app/channels/environment';
import { desktop } from './desktop';
import { create, followEnd, iconButton } from './dom';

type Component = keyof EnvironmentStatus['statuses'];
type Change = (cardId: string) => Promise<{ success: boolean; error?: string }>;

interface Card {
  name: string;
  install?: Change;
  uninstall?: Change;
  /** Can't be cancelled. */
  runsToEnd?: true;
}

/** Base tools are asked for by their names in the system's package manager. */
const tool = (name: string, id: string): Card => ({
  name,
  install: card => desktop.installSystemTool(card, id),
  runsToEnd: true,
});

const CARDS: Record<Component, Card> = {
  python: tool('Python', 'Python.Python.3.12'),
  pip: { name: 'Python 依赖', install: desktop?.installDeps },
  npm: { name: 'npm 依赖', install: desktop?.installDeps },
  pybridge: { name: '系统检测服务' },
  cuda: { name: '显卡驱动' },
  torch: { name: 'PyTorch', install: desktop?.installTorch, uninstall: desktop?.uninstallTorch },
  ollama: { name: 'Ollama', install: desktop?.installOllama, uninstall: desktop?.uninstallOllamaProgram },
  ffmpeg: tool('FFmpeg', 'Gyan.FFmpeg'),
  sevenzip: tool('7-Zip', '7zip.7zip'),
  vcredist: tool('VC++ 运行库', 'Microsoft.VCRedist.2015+.x64'),
  git: tool('Git', 'Git.Git'),
  rapidocr: { name: 'RapidOCR', install: desktop?.installRapidocr, uninstall: desktop?.uninstallRapidocr },
  officedoc: { name: '办公文档引擎' },
  cosyvoice: { name: '声音克隆', install: desktop?.installCosyVoice, uninstall: desktop?.uninstallCosyVoice },
  libreoffice: { name: 'LibreOffice' },
  video_pip: {
    name: '视频剪辑工具链',
    install: desktop?.installVideoDeps,
    uninstall: desktop?.uninstallVideoDeps,
  },
  hyperframes: {
    name: '网感特效引擎',
    install: desktop?.installHyperframes,
    uninstall: desktop?.uninstallHyperframes,
  },
  // Removing takes another argument than the card.
  comfyui: { name: 'ComfyUI', install: desktop?.installComfyUI, uninstall: () => desktop.uninstallComfyUI() },
};

/** How pip's last try at a server ends, and npm's; a download of which nothing came. */
const IS_OFFLINE =
  /Retry\(total=0,|\(downloaded=0\.0MB\)|Max retries exceeded|^npm (error|ERR!) code (E\w*TIMEDOUT|ENOTFOUND|EAI_AGAIN|ECONN|ENET|EHOST)/m;

/** Of all that a package manager has said; the log shows the rest. */
function mainLine(error = ''): string | undefined {
  const lines = error.trim().split('\n');
  const main = lines.find(line => /^(npm )?error\b/i.test(line)) ?? lines.at(-1);
  return IS_OFFLINE.test(error) ? `连不上网络，请检查网络后重试（${main}）` : main;
}

const button = (text: string, onclick: () => unknown) =>
  create('button', { type: 'button', className: 'quiet', onclick }, text);

/** Lines that begin with a carriage return take each other's place, but never that of how another install ended. */
function showLine(log: HTMLElement, line: string): void {
  const className = line.startsWith('\r') ? 'redrawn' : '';
  if (className && log.lastElementChild?.className === className) log.lastElementChild.remove();
  followEnd(log, () => log.append(create('p', { className }, line.trim())));
}

/** Work goes on when the page is loaded anew, which then hears no reply any more, but can still cancel it. */
const STORED = 'cancellable-installs';
const cancellable = new Set<string>(JSON.parse(sessionStorage.getItem(STORED) ?? '[]'));
function setCancellable(id: Component, isSo: boolean): void {
  cancellable[isSo ? 'add' : 'delete'](id);
  sessionStorage.setItem(STORED, JSON.stringify([...cancellable]));
}

let open: (() => void) | undefined;

/** There is one for the page: it follows what is under way while it is closed. */
export function openEnvironmentPanel(): void {
  open ??= createPanel();
  open();
}

function createPanel(): () => void {
  const cards = create('div', { className: 'components' });
  const summary = create('span', { className: 'faint' });
  const log = create('div', { className: 'install-log' });
  const changing = new Map<string, HTMLElement>();

  function cardOf(id: Component, { ok, detail }: { ok: boolean; detail: string }): HTMLElement {
    const { name, install, uninstall, runsToEnd } = CARDS[id];
    const finding = create('span', { className: 'faint', title: detail });
    const buttons = create('span', { className: 'buttons' });
    const card = create('div', { className: 'row' }, create('strong', {}, name), finding, buttons);
    card.dataset['ok'] = String(ok);

    async function change(work: Change): Promise<void> {
      changing.set(id, card);
      setCancellable(id, !runsToEnd);
      offer();
      const reply = await work(id);
      showLine(log, `${name}：${reply.success ? '完成' : mainLine(reply.error) || '失败'}`);
      changing.delete(id);
      setCancellable(id, false);
      offer();
      if (reply.success) await check();
    }
    async function cancel(): Promise<void> {
      await desktop.cancelInstall(id);
      if (changing.has(id)) return;
      setCancellable(id, false);
      offer();
    }
    /** What still runs of the last try would be in the way. */
    const installAnew = (work: Change) =>
      change(async card => {
        await desktop.cancelInstall(card);
        return work(card);
      });
    function offer(): void {
      const isChanging = changing.has(id);
      // Begun before the page was loaded anew: nobody says whether it has failed meanwhile.
      const isUnsure = cancellable.has(id) && !isChanging;
      finding.textContent = isUnsure ? '页面刷新前开始安装，可能已经中断' : detail;
      buttons.replaceChildren(
        ...(cancellable.has(id) ? [button('取消', cancel)] : []),
        ...(install && isUnsure ? [button('重新安装', () => installAnew(install))] : []),
        ...(install && !ok && !isChanging && !isUnsure ? [button('安装', () => change(install))] : []),
        ...(uninstall && ok && !isChanging ? [button('卸载', () => change(uninstall))] : []),
      );
    }
    if (ok && !changing.has(id)) setCancellable(id, false);
    offer();
    return card;
  }

  /** One after the other: they would hold each other up until what is there seems missing. */
  let checks = Promise.resolve();
  function check(): Promise<void> {
    checks = checks.then(checkNow, checkNow);
    return checks;
  }
  async function checkNow(): Promise<void> {
    again.disabled = true;
    summary.textContent = '正在检测…';
    const record = await desktop.runFullEnvCheck();
    // An engine may be there and not work: it is installed again.
    const found = Object.entries(record?.statuses ?? {}).map(
      ([id, status]) => [id, { ...status, ok: 'ready' in status ? status.ready : status.ok }] as const,
    );
    summary.textContent = record
      ? `${found.filter(([, { ok }]) => ok).length} / ${found.length} 项就绪`
      : '检测失败';
    cards.replaceChildren(
      ...found.map(([id, status]) => changing.get(id) ?? cardOf(id as Component, status)),
    );
    again.disabled = false;
  }
  const again = button('重新检测', check);

  const box = create(
    'dialog',
    { className: 'message-box environment' },
    create(
      'header',
      { className: 'row' },
      create('h3', {}, '环境'),
      summary,
      again,
      iconButton('close', '关闭环境面板', () => box.close()),
    ),
    cards,
    log,
  );
  desktop.onInstallProgress((line: unknown) => showLine(log, String(line)));
  document.body.append(box);
  return () => {
    box.showModal();
    check();
  };
}
