// The local image generator with the SDXL model, offered to the model; the page does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'image_gen_local_sdxl',
  description: `本地免费生图（SDXL 图像模型，不扣积分），需要本地 ComfyUI 和图像模型。画质好，最大 1024 像素。采样参数都可省略，用户没点名就不要传。

【何时用】在这台电脑上免费生成图片；与另一个本地生图引擎并列，按模型血统选择。

【不要用】模型没装或引擎没启动时会失败。

【返回】图片的本地路径。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '要画什么：主体、场景、风格、氛围' },
      size: {
        type: 'string',
        enum: ['1024x1024', '1024x768', '768x1024', '1024x576', '576x1024', '768x768'],
        description: '宽 x 高',
        default: '1024x1024',
      },
      negative: { type: 'string', description: '反向提示词，一般不传', default: 'ugly, blurry, low quality' },
      steps: { type: 'integer', description: '采样步数', default: 20 },
      cfg: { type: 'number', description: 'CFG 强度', default: 7 },
      sampler: {
        type: 'string',
        enum: ['dpmpp_2m', 'euler', 'euler_ancestral', 'ddim', 'uni_pc'],
        description: '采样器',
        default: 'dpmpp_2m',
      },
      seed: { type: 'integer', description: '随机种子，用于复现结果；不传则随机' },
    },
    required: ['prompt'],
  },
  run: async () => ({
    success: false,
    error:
      'image_gen_local_sdxl 应由前端虚拟工具执行（本地 ComfyUI）——若看到本消息说明执行链路漏网，请反馈开发',
    tip: '需先在「办公室·本地模型」安装 SDXL 模型，并在「环境部署」启动 ComfyUI',
  }),
});
