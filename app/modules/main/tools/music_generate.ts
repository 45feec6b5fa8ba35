// The music generator of the cloud service, offered to the model; the service does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'music_generate',
  description: `云端音乐生成（云端音乐模型，按首扣积分）：背景音乐、主题曲、广告短曲等音乐或歌曲。给 prompt 和/或 lyrics；纯音乐用 instrumental=true 加 prompt。

【何时用】用云端模型生成音乐。

【不要用】想在本地免费生成时。

【返回】音频文件路径。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '风格描述；纯音乐必填，有歌词时可选' },
      lyrics: {
        type: 'string',
        description: '歌词，用换行分句，可用 [Verse]、[Chorus] 等结构标签；有人声的歌曲必填',
      },
      instrumental: { type: 'boolean', description: 'true = 没有人声', default: false },
    },
    required: [],
  },
  run: async () => ({
    success: false,
    error:
      'music_generate 由服务端云端履约执行（按首扣积分）——若看到本消息：①你正在用本地模型聊天（本地无免费音乐替代，请换云端模型）②或云端未启用音乐模型（请到「模型」页启用 Music 模型）',
    tip: '启用云端音乐模型后，LLM 调用本工具会自动生成并保存 mp3',
  }),
});
