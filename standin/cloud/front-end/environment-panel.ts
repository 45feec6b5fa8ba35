// The environment panel: what the machine has and lacks, one line a component, with buttons to change it.
import type { EnvironmentStatus, InstallReply } from '../../../app/channels/environment';
import { desktop } from './desktop';
import { create, followEnd, iconButton } from './dom';

type Component = keyof EnvironmentStatus['statuses'];
type Change = (cardId: string) => Promise<unknown>;

interface Card {
  name: string;
  install?: Change;
  uninstall?: Change;
}

/** Base tools are asked for by their names in the system's package manager. */
const tool =
  (id: string): Change =>
  card =>
    desktop.installSystemTool(card, id);

const CARDS: Record<Component, Card> = {
  python: { name: 'Python', install: tool('Python.Python.3.12') },
  pip: { name: 'Python 依赖', install: desktop?.installDeps },
  npm: { name: 'npm 依赖', install: desktop?.installDeps },
  pybridge: { name: '系统检测服务' },
  cuda: { name: '显卡驱动' },
  torch: { name: 'PyTorch', install: desktop?.installTorch, uninstall: desktop?.uninstallTorch },
  ollama: { name: 'Ollama', install: desktop?.installOllama, uninstall: desktop?.uninstallOllamaProgram },
  ffmpeg: { name: 'FFmpeg', install: tool('Gyan.FFmpeg') },
  sevenzip: { name: '7-Zip', install: tool('7zip.7zip') },
  vcredist: { name: 'VC++ 运行库', install: tool('Microsoft.VCRedist.2015+.x64') },
  git: { name: 'Git', install: tool('Git.Git') },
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

const button = (text: string, onclick: () => unknown) =>
  create('button', { type: 'button', className: 'quiet', onclick }, text);

/** A line that begins with a carriage return takes the place of the last one. */
function showLine(log: HTMLElement, line: string): void {
  if (line.startsWith('\r')) log.lastElementChild?.remove();
  followEnd(log, () => log.append(create('p', {}, line.trim())));
}

export function openEnvironmentPanel(): void {
  const cards = create('div', { className: 'components' });
  const summary = create('span', { className: 'faint' });
  const log = create('div', { className: 'install-log' });
  const changing = new Map<string, HTMLElement>();

  function cardOf(id: Component, { ok, detail }: { ok: boolean; detail: string }): HTMLElement {
    const { name, install, uninstall } = CARDS[id];
    const buttons = create('span', { className: 'buttons' });
    const card = create(
      'div',
      { className: 'row' },
      create('strong', {}, name),
      create('span', { className: 'faint', title: detail }, detail),
      buttons,
    );
    card.dataset['ok'] = String(ok);

    async function change(work: Change): Promise<void> {
      changing.set(id, card);
      buttons.replaceChildren(button('取消', () => desktop.cancelInstall(id)));
      const reply = (await work(id)) as InstallReply;
      showLine(log, reply.success ? `${name}：完成` : `${name}：${reply.error || '失败'}`);
      changing.delete(id);
      offer();
      if (reply.success) await check();
    }
    function offer(): void {
      buttons.replaceChildren(
        ...(install && !ok ? [button('安装', () => change(install))] : []),
        ...(uninstall && ok ? [button('卸载', () => change(uninstall))] : []),
      );
    }
    offer();
    return card;
  }

  async function check(): Promise<void> {
    summary.textContent = '正在检测…';
    const record = (await desktop.runFullEnvCheck()) as EnvironmentStatus | null;
    const found = Object.entries(record?.statuses ?? {});
    summary.textContent = record
      ? `${found.filter(([, { ok }]) => ok).length} / ${found.length} 项就绪`
      : '检测失败';
    cards.replaceChildren(
      ...found.map(([id, status]) => changing.get(id) ?? cardOf(id as Component, status)),
    );
  }

  const box = create(
    'dialog',
    { className: 'message-box environment' },
    create(
      'header',
      { className: 'row' },
      create('h3', {}, '环境'),
      summary,
      button('重新检测', check),
      iconButton('close', '关闭环境面板', () => box.close()),
    ),
    cards,
    log,
  );
  const stop = desktop.onInstallProgress((line: unknown) => showLine(log, String(line))) as () => void;
  document.body.append(box);
  box.showModal();
  check();
  box.onclose = () => {
    stop();
    box.remove();
  };
}
