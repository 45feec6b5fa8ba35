// What the program can do beside running tools: for each feature its entries and its buttons, all from members of the
// bridge. `feature-panel` shows them.
import type { AllowedPlace } from '../../../app/channels/brain';
import type { Answer } from '../../../app/channels/replies';
import { desktop } from './desktop';
import { askFor } from './dialogs';
import type { Action, Entry, Feature } from './feature-panel';

const workspace = () => localStorage.getItem('workspace_dir') ?? '';

/** An action whose member needs texts from the user, who may change their mind. */
const asking =
  (title: string, labels: string[], act: (...texts: string[]) => unknown): Action['act'] =>
  async () => {
    const texts = await askFor(title, ...labels);
    return texts && act(...texts);
  };

async function listScripts(): Promise<Entry[]> {
  const reply = await desktop.rpaListScripts();
  if (!reply.success) throw new Error(reply.error);
  return reply.scripts.map(({ name, label, steps, description }) => ({
    name: label,
    detail: `${steps} 步 · ${description}`,
    actions: [
      { text: '编辑', act: () => desktop.rpaEditSession(name).then(desktop.rpaOpenPanel) },
      { text: '改名', act: asking('改名', ['新名字'], to => desktop.rpaRename(name, to)) },
      { text: '删除', question: `「${label}」和它的截图会被删除。`, act: () => desktop.rpaDelete(name) },
    ],
  }));
}

async function listModels(): Promise<Entry[]> {
  const [{ models }, pending] = await Promise.all([desktop.ollamaList(), desktop.scanPendingDownloads()]);
  const unfinished = Object.entries(pending).map(([name, { percent, ggufUrl }]) => ({
    name,
    detail: `下载中断在 ${Math.max(0, percent)}%`,
    actions: [
      { text: '继续', act: () => desktop.ollamaPull(ggufUrl || name, name) },
      { text: '取消下载', act: () => desktop.cancelModelDownload(name) },
    ],
  }));
  const installed = models.map(({ name, size }) => ({
    name,
    detail: size,
    actions: [
      { text: '移出内存', act: () => desktop.ollamaStop(name) },
      { text: '删除', question: `模型「${name}」会从磁盘上删除。`, act: () => desktop.ollamaDelete(name) },
    ],
  }));
  return [...unfinished, ...installed];
}

async function importModel(): Promise<unknown> {
  const file = await desktop.selectModelFile();
  return file.canceled ? undefined : desktop.ollamaImportLocalGGUF(file.path);
}

/** The program answers a file of its own or the sound itself. */
async function playReply(reply: Promise<Answer<{ path: string } | { dataUrl: string }>>): Promise<unknown> {
  const answer = await reply;
  const sound = 'path' in answer ? await desktop.readLocalFileAsDataUrl(answer.path) : answer;
  if (sound.success) await new Audio(sound.dataUrl).play();
  return sound;
}

async function listVoices(): Promise<Entry[]> {
  const voices = await desktop.listCosyVoices();
  return voices.map(({ name }) => ({
    name,
    detail: '克隆的声音',
    actions: [
      { text: '试听', act: () => playReply(desktop.previewCosyVoice(name)) },
      { text: '删除', question: `声音「${name}」会被删除。`, act: () => desktop.deleteCosyVoice(name) },
    ],
  }));
}

async function cloneVoice(): Promise<unknown> {
  const { path, error } = await desktop.selectAudioFile();
  if (!path) return error && { error };
  return asking('克隆声音', ['名字', '录音里说的话'], (name, words) =>
    desktop.generateCosyVoice(name, path, words),
  )();
}

async function listSkills(): Promise<Entry[]> {
  const [library, own] = await Promise.all([desktop.getSkillsLibrary(), desktop.listMySkills()]);
  const installed = new Set(own.data.map(({ skill_id }) => skill_id));
  return library.map(({ skill_id, name, description }) => ({
    name,
    detail: description,
    actions: installed.has(skill_id)
      ? [
          {
            text: '卸载',
            question: `技能「${name}」会从这台电脑上删除。`,
            act: () => desktop.removeSkill({ skillId: skill_id }),
          },
        ]
      : [],
  }));
}

async function listAgents(): Promise<Entry[]> {
  const reply = await desktop.listAgents();
  if (!reply.ok) throw new Error(reply.error);
  return reply.data.map(({ agentId, name, prompt }) => ({
    name: String(name),
    detail: String(prompt ?? ''),
    actions: [
      {
        text: '删除',
        question: `智能体「${name}」会从这台电脑上删除。`,
        act: () => desktop.removeAgent({ agentId }),
      },
    ],
  }));
}

const placeEntry = ({ name, human, advice }: AllowedPlace): Entry => ({
  name,
  detail: `${human} · ${advice}`,
  actions: [{ text: '移除', act: () => desktop.brainExfilRemove(workspace(), name) }],
});

async function listPlaces(): Promise<Entry[]> {
  if (!workspace()) throw new Error('先在输入框下面选择工作区');
  const view = await desktop.brainExfilGet(workspace());
  if (!view.ok) throw new Error(view.error);
  const unconfirmed = view.untracked.map(({ name, url }) => ({
    name,
    detail: `${url} · 还没有确认`,
    actions: [{ text: '加入', act: () => desktop.brainExfilAdd(workspace(), { name, url }) }],
  }));
  return [...view.entries.map(placeEntry), ...unconfirmed];
}

const UPDATE_TEXTS: Record<string, string> = {
  available: '发现新版本，正在下载',
  progress: '正在下载新版本',
  downloaded: '新版本已下载',
  error: '更新失败',
  'update-not-available': '已是最新版',
};

export const FEATURES: Feature[] = [
  {
    name: '录制与脚本',
    empty: '还没有录好的脚本',
    list: listScripts,
    actions: [{ text: '打开录制面板', act: () => desktop.rpaOpenPanel() }],
  },
  {
    name: '桌面模式',
    empty: '主窗口让出右边的桌面，智能体在那里操作。',
    list: async () => [],
    actions: [
      { text: '进入', act: () => desktop.enterDesktopMode() },
      { text: '退出', act: () => desktop.exitDesktopMode() },
    ],
  },
  {
    name: '模型与下载',
    empty: '还没有本地模型',
    list: listModels,
    actions: [
      { text: '下载…', act: asking('下载模型', ['名称或下载地址'], source => desktop.ollamaPull(source)) },
      { text: '导入文件…', act: importModel },
      { text: '启动 Ollama', act: () => running(desktop.startOllamaServe()) },
      { text: '启动 ComfyUI', act: () => running(desktop.startComfyUIServe()) },
    ],
    follow: tell =>
      desktop.onModelProgress(({ model, percent }) => tell(model, `${model}：${Math.max(0, percent)}%`)),
  },
  {
    name: '声音',
    empty: '还没有克隆的声音',
    list: listVoices,
    actions: [
      { text: '试听系统声音', act: () => playReply(desktop.ttsPreview()) },
      { text: '克隆声音…', act: cloneVoice },
    ],
  },
  {
    name: '技能',
    empty: '没有技能',
    list: listSkills,
    actions: [
      {
        text: '安装…',
        act: asking('安装技能', ['名称', '说明', '内容（Markdown）'], (name, description, skillMd) =>
          desktop.installSkill({ skillId: `skill_${Date.now()}`, name, description, skillMd }),
        ),
      },
    ],
  },
  {
    name: '本机智能体',
    empty: '这台电脑上还没有智能体',
    list: listAgents,
    actions: [
      {
        text: '新建…',
        act: asking('新建智能体', ['名字', '它该怎么做'], (name, prompt) =>
          desktop.saveAgent({ agentId: `agent_${Date.now()}`, name, prompt }),
        ),
      },
    ],
  },
  {
    name: '推送白名单',
    empty: '还没有允许推送的地址',
    list: listPlaces,
    actions: [
      {
        text: '添加…',
        act: asking('允许推送到', ['名称', '地址'], (name, url) =>
          desktop.brainExfilAdd(workspace(), { name, url }),
        ),
      },
      { text: '确认并启用监控', act: () => desktop.brainExfilFreeze(workspace()) },
    ],
  },
  {
    name: '更新',
    empty: '新版本会自动下载和安装。',
    list: async () => [],
    actions: [
      { text: '检查更新', act: () => checked(desktop.checkForUpdate()) },
      { text: '下载', act: () => checked(desktop.downloadUpdate()) },
      { text: '安装并重启', act: () => checked(desktop.quitAndInstall()) },
    ],
    follow: tell => desktop.onUpdateMessage(({ type }) => tell('update', UPDATE_TEXTS[type] ?? type)),
  },
];

/** A program that is missing or broken is started all the same, and never answers. */
async function running(reply: Promise<{ apiRunning?: boolean; error?: string | null }>): Promise<object> {
  const { apiRunning, error } = await reply;
  return apiRunning ? {} : { error: error || '没有响应。还没有安装的话，先在「环境」里安装' };
}

/** A program under development has no installer that could be replaced. */
async function checked(reply: Promise<object>): Promise<object> {
  const answer = await reply;
  return 'dev' in answer ? { error: '开发版不更新' } : answer;
}
