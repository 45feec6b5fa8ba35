// The local music generator, offered to the model; the page does the work.
import { defineTool } from './tool-sdk';

const PITCHES = ['C', 'C#', 'D', 'D#', 'E', 'F', 'F#', 'G', 'G#', 'A', 'A#', 'B'];
const KEYS = PITCHES.flatMap(pitch => [`${pitch} major`, `${pitch} minor`]);

export default defineTool({
  name: 'music_generate_local',
  description: `本地音乐和歌曲生成（本地 ComfyUI 和本地音乐模型，免费）。歌词可以为空，即纯音乐。

【何时用】在本地免费生成音乐；tags 必填，描述风格。

【不要用】云端模型聊天时调不到（本地工具不授权给云端模型），那时用云端音乐工具。

【返回】mp3 路径，自动存到本地输出目录；模型或引擎缺失时，返回到「办公室·本地模型」安装、到「环境部署」启动的指引。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      tags: { type: 'string', description: '风格描述' },
      lyrics: { type: 'string', description: '歌词，可为空（纯音乐）；按行写，可用 [Verse] 等标签' },
      language: {
        type: 'string',
        enum: ['en', 'zh', 'ja', 'ko', 'es', 'fr'],
        description: '歌词语言',
        default: 'en',
      },
      keyscale: { type: 'string', enum: KEYS, description: '调式', default: 'C major' },
      bpm: { type: 'integer', minimum: 10, maximum: 300, description: '每分钟拍数', default: 120 },
      duration: { type: 'integer', minimum: 5, maximum: 600, description: '时长（秒）', default: 120 },
      timesig: { type: 'string', enum: ['4/4', '3/4', '6/8', '2/4'], description: '拍号', default: '4/4' },
      seed: {
        type: 'integer',
        minimum: 0,
        maximum: 4_294_967_295,
        description: '随机种子，0 = 随机',
        default: 0,
      },
      cfg_scale: { type: 'number', minimum: 1, maximum: 15, description: 'CFG 强度', default: 2 },
      temperature: { type: 'number', minimum: 0.1, maximum: 2, description: '采样温度', default: 0.85 },
      top_p: { type: 'number', minimum: 0.1, maximum: 1, description: '核采样阈值', default: 0.9 },
      generate_audio_codes: { type: 'boolean', description: '是否生成音频编码', default: true },
    },
    required: ['tags'],
  },
  run: async () => ({
    success: false,
    error:
      'music_generate_local 由本地 ComfyUI 执行（免费）——若看到本消息：①你正在用云端模型聊天（本地工具未授权给云端模型）②或 ComfyUI 未启动/本地音乐模型未装（去「办公室·本地模型」安装 + 「环境部署」启动）',
    tip: '装好本地 ComfyUI + 本地音乐模型后，LLM 调用本工具会自动生成 mp3',
  }),
});
