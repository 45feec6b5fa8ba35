// The tool that speaks with a ready-made voice.

import { needVideoOp, soundIn } from '../media/video-op';
import { CLONED, DEFAULT_VOICE, isClonedVoice, isSystemVoice, panelVoice } from '../media/voices';
import { defineTool } from './tool-sdk';

const SPEAK_MS = 120_000;

export default defineTool({
  name: 'tts',
  description: `Text to speech with ready-made system voices (edge-tts); returns the path of the audio file.

用现成的真人系统音色配音，例如 zh-CN-XiaoxiaoNeural（女声·温柔）、zh-CN-YunxiNeural（男声·新闻）。用户要用自己的声音或克隆音色时不能用本工具，必须用 clone_tts。面板已选音色时可省略 voice。返回的音频路径交给 video 工具的 mux_audio。

【何时用】用系统音色把文本说出来（讲解、旁白、配音）；长文案一段一段调用。

【不要用】用户要自己的声音或克隆音色时；把音频转成文字是别的工具的事。

【返回】音频文件路径，可由 video 工具混进视频。面板已选音色时可省略 voice。`,
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      text: { type: 'string', description: '要说的文本，中文或英文；长旁白建议一次一段' },
      voice: {
        type: 'string',
        description:
          '系统音色 ID，如 zh-CN-XiaoxiaoNeural、zh-CN-YunxiNeural；省略则用面板选的音色。这里不接受克隆音色，克隆音色用 clone_tts',
      },
    },
    required: ['text'],
  },
  async run({ text, voice }, ctx) {
    if (!text.trim()) throw new Error('缺少 text 参数');
    const request = { op: 'tts', text, voice: voice?.trim() ? explicitVoice(voice.trim()) : defaultVoice() };
    const reply = await needVideoOp('edge-tts 配音失败（检查网络/edge-tts 依赖）', request, SPEAK_MS, ctx);
    return { success: true, ...soundIn(reply), voice: reply.voice || request.voice, text };
  },
});

const isCloned = (voice: string) =>
  voice.startsWith(CLONED) || (!isSystemVoice(voice) && isClonedVoice(voice));

function explicitVoice(voice: string): string {
  if (isCloned(voice)) {
    throw new Error(`voice 是克隆音色（${voice}）——请改用 clone_tts 工具配音，tts 只管系统音色`);
  }
  if (!isSystemVoice(voice)) {
    throw new Error(`无效系统音色 ID: ${voice}（可用 list_tts_voices 查看可用系统音色）`);
  }
  return voice;
}

/** The panel may know voices that are not on the list. */
function defaultVoice(): string {
  const voice = panelVoice() || DEFAULT_VOICE;
  if (!isCloned(voice)) return voice;
  console.warn(
    `[tts] 面板默认音色是克隆音色(${voice})，tts 只管系统音色——已回退晓晓；克隆音色配音请用 clone_tts`,
  );
  return DEFAULT_VOICE;
}
