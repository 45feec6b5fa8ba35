// The tool that works on films, sounds and pictures, one operation a call.
import { stat } from 'node:fs/promises';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { placedMedia } from '../media/placed-media';
import { runVideoOp } from '../media/video-op';
import { defineTool } from './tool-sdk';

const VIDEO_OP_TIMEOUT = 600_000;

/** These read the file that `videoPath` names. */
const ONE_FILE_OPS = [
  'transcribe',
  'trim',
  'effect',
  'mux_audio',
  'compress',
  'resize_ratio',
  'speed',
  'watermark',
  'screenshot',
];

export default defineTool({
  name: 'video',
  description: `视频剪辑工具，基于 FFmpeg 和 ffprobe，一次调用做一种操作：进料探测（probe）、听写（transcribe）、裁剪（trim）、拼接（concat）、配音（tts）、网感包装（effect）、混音（mux_audio）、图片转视频（img_to_video）、压缩（compress）、改比例（resize_ratio）、变速（speed）、加水印（watermark）、抽帧（screenshot）。不要自己拼 FFmpeg 命令行。

处理素材前先 probe，绝不要凭文件名猜类型。
字幕和花字已不在本工具里：字幕、花字、特效包装、图集动画、动画配乐、动态水印归 HyperFrames（HTML 动画渲染成 MP4）。effect、img_to_video、mux_audio、watermark 只在 HyperFrames 不可用（没装或渲染失败）时兜底；静态 logo 水印例外，直接用 watermark。

【何时用】剪辑、拼接、混音、压缩、变速、抽帧等，用 op 选操作。

【不要用】不要用命令行工具跑长 FFmpeg 命令（易错且会被拦）；生成全新视频不归本工具。

【返回】处理后文件的路径和产物清单。`,
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      op: {
        type: 'string',
        description:
          'probe|transcribe|trim|concat|tts|effect|mux_audio|img_to_video|compress|resize_ratio|speed|watermark|screenshot',
      },
      path: {
        type: 'string',
        description:
          '素材文件（图片、音频或视频）的绝对路径，只有 probe 读它；其他操作忽略它并报「视频路径为空」',
      },
      videoPath: {
        type: 'string',
        description:
          '输入视频或音频的绝对路径；除 probe、concat、tts、img_to_video 外都用它。必须是前面 video 调用返回的 output_path，绝不要编造',
      },
      clips: {
        type: 'array',
        description: 'concat：按顺序拼接的各段绝对路径，每个都是前面调用返回的 output_path',
      },
      images: {
        type: 'array',
        description:
          'img_to_video：每项是路径字符串或 {path, duration}，duration 是该图显示秒数，默认 3。要配旁白时，先听写旁白，再把它的总时长平均分给各图。HyperFrames 可用时图集动画走 HyperFrames，本操作兜底',
      },
      duration: {
        type: 'number',
        description: 'img_to_video：每张图的秒数，默认 3；单项自己的 duration 优先',
      },
      outputName: {
        type: 'string',
        description: 'img_to_video：输出文件名，默认 img_to_video_时间戳.mp4，存到沙箱的视频输出目录',
      },
      text: { type: 'string', description: 'tts：要说的文本' },
      voice: { type: 'string', description: 'tts：音色 ID，如 zh-CN-YunyangNeural' },
      segments: { type: 'array', description: 'trim：transcribe 返回的分段 {start, end, text}' },
      cuts: { type: 'array', description: 'trim：明确要保留的片段，每个是 [开始秒, 结束秒]' },
      strength: {
        type: 'string',
        description:
          'trim 去停顿的力度：light（剪 1.2 秒及以上的停顿）、standard（0.8 秒及以上，默认）、aggressive（0.5 秒及以上）',
      },
      crf: {
        type: 'number',
        description: 'compress：压缩程度，默认 28，范围 0～51；越大文件越小画质越低，23 画质更好',
      },
      ratio: { type: 'string', description: 'resize_ratio：目标比例 9:16、16:9、1:1、4:3、3:4、21:9' },
      mode: {
        type: 'string',
        description:
          'resize_ratio：contain（缩放放进画面，其余补黑边；默认，不丢内容）或 cover（放大裁切填满）',
      },
      factor: {
        type: 'number',
        description: 'speed：倍速，2 = 快一倍（时长减半），0.5 = 半速；范围 0.25～4',
      },
      watermarkImage: { type: 'string', description: 'watermark：水印图片（logo）的绝对路径' },
      position: {
        type: 'string',
        description: 'watermark：se 右下（默认）、nw 左上、ne 右上、sw 左下、center 居中',
      },
      scale: {
        type: 'number',
        description: 'watermark：水印宽度占视频宽度的比例，默认 0.15，范围 0.02～0.5',
      },
      opacity: { type: 'number', description: 'watermark：不透明度 0～1，默认 1.0（不透明）' },
      time: { type: 'number', description: 'screenshot：取哪一秒的画面；不传取视频中间一帧' },
      width: { type: 'number', description: 'screenshot：输出图片宽度；不传用视频原宽' },
      title: { type: 'string', description: 'effect：片头标题，只和 preset 一起用；不传就没有片头标题' },
      preset: {
        type: 'string',
        description:
          'effect：intro_card（只加片头）、outro_card（只加片尾）、both（都加）；不传不加卡片，视频原样通过',
      },
      audioPath: {
        type: 'string',
        description:
          'mux_audio：要混入的音频，必须是前面 tts 返回的路径；动画视频优先用 HyperFrames 合成里的音轨，本操作兜底',
      },
      modelSize: { type: 'string', description: 'transcribe：听写模型大小，默认 base（离线可用）' },
    },
    required: ['op'],
  },
  async run(given, ctx) {
    const params = placedMedia(given, ctx?.workspaceDir);
    const { op } = params;
    const tell = (phase: string, rest: object = {}) =>
      ctx?.progress?.({ tool: 'video', step_id: ctx.step_id, phase, op, ...rest });
    tell('start');
    const problem = await inputProblem(params);
    if (problem) throw new Error(problem);
    try {
      const result = await runVideoOp(params, VIDEO_OP_TIMEOUT, ctx, 'video');
      tell('done', { result });
      return result;
    } catch (error) {
      tell('error', { error: messageOf(error) });
      throw error;
    }
  },
});

interface Inputs {
  op: string;
  videoPath?: string | null;
  clips?: unknown;
  images?: unknown;
}

/** Paths are often guessed: what can be tested at once is named word for word. */
async function inputProblem({ op, videoPath, clips, images }: Inputs): Promise<string | undefined> {
  if (ONE_FILE_OPS.includes(op) && videoPath) {
    const kind = await kindOf(videoPath);
    if (kind === 'missing') return `video 视频文件不存在: ${videoPath}`;
    if (kind === 'folder') return `video 路径是目录不是文件（请传具体文件名）: ${videoPath}`;
  }
  if (op === 'concat') {
    const advice = '请用上一步 video 工具返回的 output_path 值，不要自己拼/猜/同音字替换路径。';
    return listProblem(clips, clip => clip, 'video concat 路径错误', '段', advice);
  }
  if (op === 'img_to_video') {
    const advice = '请用图片生成/素材工具返回的真实路径，不要自己拼/猜路径。';
    const pathOf = (image: unknown) => (isRecord(image) ? image['path'] : image);
    return listProblem(images, pathOf, 'video img_to_video 图片路径错误', '张', advice);
  }
  return undefined;
}

async function kindOf(path: string): Promise<'file' | 'missing' | 'folder'> {
  const status = await stat(path).catch(() => undefined);
  if (!status) return 'missing';
  return status.isFile() ? 'file' : 'folder';
}

async function listProblem(
  items: unknown,
  pathOf: (item: unknown) => unknown,
  head: string,
  unit: string,
  advice: string,
): Promise<string | undefined> {
  if (!Array.isArray(items)) return undefined;
  const found = await Promise.all(
    items.map(async item => {
      const path = pathOf(item);
      const isPath = typeof path === 'string' && path !== '';
      return { shown: String(isPath ? path : item), kind: isPath ? await kindOf(path) : 'missing' };
    }),
  );
  const named = (kind: string, label: string) =>
    found.filter(item => item.kind === kind).map(({ shown }) => `  - ${label}: ${shown}`);
  const lines = [...named('missing', '不存在'), ...named('folder', '是目录不是文件')];
  if (lines.length === 0) return undefined;
  const counts = `共 ${items.length} ${unit}，有效 ${items.length - lines.length} ${unit}`;
  return [`${head}（${counts}）：`, ...lines, advice].join('\n');
}
