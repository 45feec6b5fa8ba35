// The local image generator with the z-image model, offered to the model; the page does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'image_gen_local_zimage',
  description: `本地免费生图（z-image 模型，不扣积分），速度快（约一分钟），最大 1024 像素。采样固定（8 步、cfg 1）。一批图片要风格一致时，每次传同一个 seed。

【何时用】装好模型后在本地免费生成图片。

【不要用】模型或引擎缺失时会失败，这时引导用户安装并启动，或改用云端。

【返回】图片的本地路径。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '要画什么' },
      size: {
        type: 'string',
        enum: ['1024x1024', '1024x768', '768x1024', '1024x576', '576x1024', '768x768'],
        description: '宽 x 高：1024x1024 方图，1024x576 横版 16:9，576x1024 竖版 9:16',
        default: '1024x1024',
      },
      seed: { type: 'integer', description: '随机种子；一批图片每次都传同一个值，风格保持一致；不传则随机' },
    },
    required: ['prompt'],
  },
  run: async () => ({
    success: false,
    error:
      'image_gen_local_zimage 应由前端虚拟工具执行（本地 ComfyUI）——若看到本消息说明执行链路漏网，请反馈开发',
    tip: '需先在「办公室·本地模型」安装 z-image 模型，并在「环境部署」启动 ComfyUI',
  }),
});
