// The image generator of the cloud service, offered to the model; the service does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'image_generate',
  description: `云端生图（云端图像模型，按张扣积分）：文字生成图片。用户在本对话里发过的图片（包括前几轮，最多 14 张，按发送顺序）会自动作为参考图，用于融合或编辑，所以绝不要让用户重新上传，也不要用文件工具去找图片文件。用户要创作、画图、生成图片时用它。

【何时用】用云端模型画图或生成图片，按张计费，对话里的图片自动作为参考。

【不要用】不要让用户重新上传图片，也不要去搜索图片文件。

【返回】生成的图片及其保存路径。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '要画什么：主体、场景、风格、氛围；建议 300 字以内' },
      ratio: {
        type: 'string',
        enum: ['smart', '1:1', '4:3', '3:4', '16:9', '9:16', '3:2', '2:3', '21:9'],
        description: '图片比例；smart 由模型按提示词决定',
        default: 'smart',
      },
      quality: {
        type: 'string',
        enum: ['2K', '3K', '4K'],
        description: '清晰度：2K 快且便宜，其余更清晰但更慢更贵',
        default: '2K',
      },
      n: { type: 'integer', minimum: 1, maximum: 4, description: '图片张数，每张都扣费', default: 1 },
      format: { type: 'string', enum: ['jpeg', 'png'], description: '图片格式', default: 'jpeg' },
      watermark: { type: 'boolean', description: '是否加「AI 生成」水印', default: false },
      use_last_image: {
        type: 'boolean',
        description: 'true = 以本对话最近生成的图片为参考来修改它（换主体、背景或风格，其余不变）',
        default: false,
      },
    },
    required: ['prompt'],
  },
  run: async () => ({
    success: false,
    error: 'image_generate（云端生图）应由服务端云端履约执行——若看到本消息说明执行链路漏网，请反馈开发',
    tip: '本地免费生图请改用 image_gen_local_zimage / image_gen_local_sdxl（需已安装对应 ComfyUI 模型）',
  }),
});
