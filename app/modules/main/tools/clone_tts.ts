// The tool that speaks with a cloned voice of the user.

import { needVideoOp, soundIn } from '../media/video-op';
import { CLONED, isClonedVoice, isVoiceName, panelVoice } from '../media/voices';
import { defineTool } from './tool-sdk';

const SPEAK_MS = 300_000;
const CLONED_MARK = new RegExp(`^${CLONED}`);

export default defineTool({
  name: 'clone_tts',
  description: `用用户自己的克隆音色配音（本地 CosyVoice3 引擎）。先调 list_tts_voices，把返回的名字传给 voice，绝不要编造。

支持跨语种：中文录音克隆出的音色，也能用用户本人的声音说英语、日语、韩语、粤语。只要用户想用自己的声音或克隆音色说话，不管什么语言，都必须用本工具。
情绪和方言写在 emotion，语速写在 speed。面板已设克隆音色时可省略 voice。
要用笑声、呼吸、重音标记，日语片假名或读音提示等高级用法，先读 skills/media-helper/voice-clone.md。
返回的音频路径可交给 video 工具的 mux_audio 混进视频。

【何时用】用用户自己的克隆音色说话（必须已有音色样本）。

【不要用】普通的系统音色配音，用 tts 更省更快。

【返回】克隆音色音频文件的路径。`,
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      text: {
        type: 'string',
        description: '要说的文本。想说哪种语言就用哪种语言写，音色始终是用户本人的；日语必须全部写成片假名',
      },
      voice: {
        type: 'string',
        description:
          'list_tts_voices 返回的克隆音色名，带不带 "cosy:" 前缀都行；面板默认已是克隆音色时可省略',
      },
      emotion: {
        type: 'string',
        description:
          '一条情绪或方言指令，每次只用一个模板，绝不要拼接两个。可用："请非常开心地说一句话"、"请非常伤心地说一句话"、"请非常生气地说一句话"、"Please say a sentence in a very soft voice"、"Please say a sentence as loudly as possible"；方言（支持 17 种）如"请用广东话表达"。把用户的说法对应到最接近的模板',
      },
      speed: {
        type: 'number',
        description: '语速 0.5～2.0，1.0 为正常。快慢的要求写在这里，绝不要写进 emotion',
      },
    },
    required: ['text'],
  },
  async run({ text, voice, emotion, speed }, ctx) {
    if (!text.trim()) throw new Error('缺少 text 参数');
    const name = (voice?.trim() || clonedPanelVoice()).replace(CLONED_MARK, '');
    if (!name) {
      throw new Error('未指定克隆音色——请先调 list_tts_voices 查看你的音色清单，再把 name 传给 voice');
    }
    if (!isVoiceName(name)) throw new Error(`克隆音色名不合法: ${name}`);
    if (!isClonedVoice(name)) {
      throw new Error(`克隆音色不存在: ${name}——请先调 list_tts_voices 查看真实音色名`);
    }
    const request = {
      op: 'tts',
      text,
      voice: CLONED + name,
      ...(emotion?.trim() && { instruct_text: emotion.trim() }),
      ...(speed != null && { speed: Math.min(2, Math.max(0.5, speed)) }),
    };
    const reply = await needVideoOp('CosyVoice 克隆音色配音失败', request, SPEAK_MS, ctx, 'clone_tts');
    return { success: true, ...soundIn(reply), voice: request.voice, text };
  },
});

/** With another default the agent has to choose. */
function clonedPanelVoice(): string {
  const voice = panelVoice().trim();
  return CLONED_MARK.test(voice) ? voice : '';
}
