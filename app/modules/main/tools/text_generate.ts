// The writer of the cloud service, offered to the model; the service does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'text_generate',
  description: `把写作任务交给云端文本模型（按 token 扣积分），返回写好的成稿：文案、脚本、文章等需要更强写手的内容。

【何时用】外包长文案、润色、改写。

【不要用】自己就能回答的简单问题（浪费积分）。

【返回】写好的文本。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '写作要求：写什么、给谁看、语气、长度、要点' },
      max_tokens: { type: 'integer', description: '输出长度（token），最多 8192', default: 2048 },
    },
    required: ['prompt'],
  },
  run: async () => ({
    success: false,
    error:
      'text_generate 由服务端云端履约执行（按 token 扣积分）——若看到本消息：①你正在用本地模型聊天（本地模型自己就能写，无需外包）②或云端未启用文本模型',
    tip: '本地模型聊天时直接自己写即可；云端链下本工具可把成稿交给更强的文本模型',
  }),
});
