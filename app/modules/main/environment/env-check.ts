// Looks at everything that the environment panel has a card for, one after the other, and words what it finds.
import components from '../../../../scripts/components.json';
import type {
  DiskSpace,
  EnvironmentStatus,
  Finding,
  GraphicsCheck,
  SystemInfo,
} from '../../../channels/environment';
import { messageOf } from '../../../common/error-text';
import { portProblem } from '../processes/port-problem';
import { checkBase, type PythonBridge } from './base-check';
import { checkVoiceEngine } from './voice-engine';

/** What is read of the replies of the resident Python process; each has some of it. */
interface Reply {
  /**
   * Missing counts as not found: isFound turns undefined into false, so a failed or empty reply
   * needs no case of its own.
   */
  found?: boolean;
  version?: string;
  detail?: string;
  error?: string;
  missing?: string[];
  compatible?: boolean;
  driver_version?: string;
  /**
   * In megabytes; describeGraphics divides by 1024 for its text.
   */
  vram_mb?: number;
  reason?: string;
  cuda_available?: boolean;
  /**
   * Keyed by the names in components.speechModels; describeVideo counts those that are exactly
   * true.
   */
  weights?: Record<string, boolean>;
  weights_complete?: boolean;
  /**
   * false and missing differ: describeHyperframes reports a tool without its browser only on an
   * explicit false.
   */
  browserReady?: boolean;
  install_dir?: string;
  /** Stands for a reply that didn't come. */
  failure?: string;
}

const OLLAMA_PORT = 11434;
const COMFYUI_PORT = 8188;

const INSTALLED = '已安装';
const MISSING = '未安装';
const INSTALLABLE = '未安装（环境面板可装）';

/**
 * An empty string from portProblem gives true, and every other text gives false, whatever it says.
 */
export const _tcpCheck = async (port: number) => (await portProblem(port)) === '';

/** Never fails because a check does: that one's entry says so. */
export async function runFullEnvCheck(bridge?: PythonBridge): Promise<EnvironmentStatus> {
  // A failed start is swallowed because the questions are asked all the same, and ask turns each
  // rejection into a failure of that one reply.
  if (bridge && !bridge.isReady()) await bridge.start().catch(() => {});
  // Awaited before askForAll begins, so the base check has finished with the bridge when the first
  // question is sent.
  const envResult = await checkBase(bridge, (ok, detail) => ({ ok, detail }));
  const replies = await askForAll(bridge);
  // The statuses are worded for the cards, while the three results at the end hand on the raw
  // replies, or null where no reply came.
  return {
    statuses: {
      python: envResult.python,
      pip: { ok: envResult.pip_deps.ok, detail: envResult.pip_deps.missing.join(', ') },
      npm: { ok: envResult.npm_deps.ok, detail: envResult.npm_deps.missing.join(', ') },
      pybridge: envResult.py_bridge,
      ...(await wordFindings(replies)),
    },
    envResult,
    cudaResult: received<GraphicsCheck>(replies.cuda),
    diskResult: received<DiskSpace>(replies.disk),
    sysInfoResult: received<SystemInfo>(replies.systemInfo),
  };
}

async function askForAll(bridge?: PythonBridge) {
  const ask = async (command: string, seconds: number, args = {}): Promise<Reply> => {
    // An empty failure is still a failure: received and describeGraphics compare with undefined,
    // so they give null and 检测失败. describeTorch uses || instead and falls through to its install
    // hint.
    if (!bridge) return { failure: '' };
    try {
      // A null reply becomes an empty object without a failure. It reads as not found, but
      // received passes it on as {} and not as null.
      return ((await bridge.send(command, args, seconds * 1000)) as Reply | null) ?? {};
    } catch (error) {
      return { failure: messageOf(error, '') };
    }
  };
  const askForTool = (tool: string, seconds: number) => ask('check_system_tool', seconds, { tool });
  // One at a time, as the process serves them: a question's time runs from its sending.
  return {
    cuda: await ask('cuda_compat', 20),
    torch: await ask('check_pytorch', 20),
    ollama: await askForTool('ollama', 30),
    ffmpeg: await askForTool('ffmpeg', 30),
    sevenZip: await askForTool('7z', 30),
    comfyui: await ask('check_comfyui', 10),
    vcredist: await ask('check_vcredist', 10),
    git: await askForTool('git', 10),
    rapidocr: await ask('check_rapidocr', 10),
    video: await ask('check_video_deps', 10),
    hyperframes: await ask('check_hyperframes', 10),
    officeDoc: await ask('check_office_doc', 10),
    libreOffice: await ask('check_libreoffice', 10),
    cosyvoice: await checkVoiceEngine(),
    disk: await ask('disk_space', 15),
    systemInfo: await ask('system_info', 15),
  };
}

/**
 * Derived from askForAll, so a question added there is known to wordFindings without a second list
 * to keep in step.
 */
type Replies = Awaited<ReturnType<typeof askForAll>>;

/**
 * Asynchronous only for the two port checks. These run just for a tool that was found; otherwise
 * apiRunning is false without a look at the port.
 */
async function wordFindings(replies: Replies) {
  const { cuda, torch, ollama, ffmpeg, sevenZip, comfyui, vcredist, git } = replies;
  const { rapidocr, video, hyperframes, officeDoc, cosyvoice, libreOffice } = replies;
  return {
    cuda: { ok: cuda.compatible === true, detail: describeGraphics(cuda) },
    torch: { ok: isFound(torch), detail: describeTorch(torch) },
    ollama: {
      ok: isFound(ollama),
      detail: ollama.version || ollama.error || '',
      apiRunning: isFound(ollama) && (await _tcpCheck(OLLAMA_PORT)),
    },
    ffmpeg: { ok: isFound(ffmpeg), detail: ffmpeg.version || ffmpeg.error || '' },
    sevenzip: { ok: isFound(sevenZip), detail: sevenZip.version || MISSING },
    vcredist: { ok: isFound(vcredist), detail: vcredist.detail || vcredist.error || MISSING },
    git: { ok: isFound(git), detail: git.version || git.error || MISSING },
    rapidocr: installable(rapidocr, rapidocr.detail),
    officedoc: installable(officeDoc, listMissing(officeDoc)),
    cosyvoice,
    libreoffice: installable(libreOffice),
    video_pip: {
      ok: isFound(video) && Boolean(video.weights_complete),
      partial: isFound(video) && !video.weights_complete,
      detail: describeVideo(video),
    },
    hyperframes: {
      ok: isFound(hyperframes) && Boolean(hyperframes.browserReady),
      detail: describeHyperframes(hyperframes),
    },
    comfyui: {
      ok: isFound(comfyui),
      detail: comfyui.version || comfyui.error || '',
      ...(comfyui.install_dir !== undefined && { installDir: comfyui.install_dir }),
      apiRunning: isFound(comfyui) && (await _tcpCheck(COMFYUI_PORT)),
    },
  };
}

const isFound = ({ found }: Reply) => Boolean(found);
/**
 * The cast checks nothing: whatever fields the reply has are passed on as they came.
 */
const received = <Content>(reply: Reply) => (reply.failure === undefined ? (reply as Content) : null);

/**
 * An empty reason gives way to INSTALLABLE. This is what listMissing relies on when it returns ''
 * for a reply that names no missing package.
 */
const installable = (reply: Reply, reason?: string): Finding =>
  isFound(reply) ? { ok: true, detail: INSTALLED } : { ok: false, detail: reason || INSTALLABLE };

/**
 * With missing = ['a', 'b'] this gives "缺失: a, b".
 */
const listMissing = ({ missing = [] }: Reply) => (missing.length > 0 ? `缺失: ${missing.join(', ')}` : '');

/**
 * The order matters: a reply that didn't come is told apart from a card that doesn't fit. For a
 * fitting one, vram_mb = 8188 gives 8188 / 1024 = 7.996, shown as 8GB; 0 or a missing size is
 * shown as "?".
 */
function describeGraphics({ failure, compatible, driver_version, vram_mb, reason, error }: Reply): string {
  if (failure !== undefined) return '检测失败';
  if (compatible !== true) return reason || error || '不兼容';
  return `驱动 ${driver_version || '?'}, VRAM ${vram_mb ? `${Math.round(vram_mb / 1024)}GB` : '?'}`;
}

/**
 * A version wins over an error in the same reply, and +CUDA is added only when cuda_available is
 * exactly true.
 */
function describeTorch({ version, cuda_available, error, failure }: Reply): string {
  if (version) return `v${version}${cuda_available === true ? ' +CUDA' : ''}`;
  return error || failure || '需安装 PyTorch CUDA 13.0 (pip install)';
}

/**
 * The tick follows weights_complete and not the count, so both come from the reply independently.
 * With three models listed and one of them true in weights, the text says 1/3.
 */
function describeVideo(reply: Reply): string {
  const { weights, weights_complete, detail } = reply;
  if (!isFound(reply)) return listMissing(reply) || detail || INSTALLABLE;
  const there = components.speechModels.filter(size => weights?.[size] === true).length;
  return `工具链已装，听写模型 ${there}/${components.speechModels.length}${weights_complete ? '✅' : ' ⬇待下载'}`;
}

/**
 * Tool and browser together win over any detail; short of that, the reply's own detail comes
 * before the fixed texts.
 */
function describeHyperframes({ found, browserReady, detail }: Reply): string {
  if (found && browserReady) return '已安装（含浏览器内核）';
  if (detail) return detail;
  return found && browserReady === false ? 'CLI 已装，浏览器内核待补齐（点安装/重启自动下载）' : INSTALLABLE;
}
