// The tool that writes speech down, with the time of each sentence.
import { placedMedia } from '../media/placed-media';
import { needVideoOp } from '../media/video-op';
import { defineTool } from './tool-sdk';

const LISTEN_MS = 600_000;

export default defineTool({
  name: 'transcribe',
  description: `Transcribe the speech in an audio or video file to text with per-sentence timestamps, with a local faster-whisper model: offline and free. Feed it the voice-over mp3 to get its real duration and sentence segments, and use them to time each image or to build the subtitle timeline. Returns the text and segments {start, end, text}.

【何时用】把音频或视频里的人声转成文字（会议纪要、采访、字幕）。

【不要用】读文档里的文字、识别图片里的文字，那是别的工具的事。

【返回】逐句文本，每句带时间戳。`,
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      videoPath: {
        type: 'string',
        description: '音频或视频文件的绝对路径；用前面工具返回的路径，绝不要编造',
      },
      modelSize: {
        type: 'string',
        enum: ['tiny', 'base', 'small', 'medium', 'large-v3'],
        description: 'faster-whisper 模型大小：base 快且已下载；small、medium 更准但更慢',
        default: 'base',
      },
    },
    required: ['videoPath'],
  },
  run: ({ videoPath, modelSize }, ctx) =>
    needVideoOp(
      '听写失败（检查 faster-whisper 依赖与模型）',
      { op: 'transcribe', ...placedMedia({ videoPath }, ctx?.workspaceDir), modelSize: modelSize ?? 'base' },
      LISTEN_MS,
      ctx,
      'transcribe',
    ),
});
