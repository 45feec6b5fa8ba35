// The local film generator, offered to the model; the page does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'video_gen_local',
  description: `本地 AI 视频片段生成（本地 ComfyUI 和 Wan2.1 视频模型，免费）。三种模式：文生视频；图生视频，图片作首帧；首尾帧，用两张图片，中间由模型生成。较慢（每段 5 到 15 分钟）。没安装或没启动时，引导用户去「办公室·本地模型」和「环境部署」。mp4 存到本地输出目录。

【何时用】模型和引擎都就绪时，在本地免费生成视频。

【不要用】剪辑已有的视频。

【返回】视频的本地路径。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '内容：主体、动作、场景、风格' },
      mode: {
        type: 'string',
        enum: ['t2v', 'i2v', 'flf'],
        description: 't2v 只用文字；i2v 以对话中的一张图片为首帧；flf 以两张图片为首尾帧',
        default: 't2v',
      },
      frames: {
        type: 'integer',
        minimum: 17,
        maximum: 81,
        description: '帧数，必须是 4 的倍数加 1；每秒 16 帧（17≈1 秒，33≈2 秒，81≈5 秒，是模型上限）',
        default: 33,
      },
      size: {
        type: 'string',
        enum: ['832x480', '480x832', '512x512'],
        description:
          '832x480 横版 16:9，480x832 竖版 9:16，512x512 方形；i2v 和 flf 必须与参考图形状一致，不传则由页面按图片选',
        default: '832x480',
      },
      steps: { type: 'integer', minimum: 1, maximum: 60, description: '采样步数', default: 30 },
      cfg: { type: 'number', minimum: 1, maximum: 20, description: 'CFG 强度', default: 6 },
      seed: {
        type: 'integer',
        minimum: 0,
        maximum: 4_294_967_295,
        description: '随机种子，0 = 随机',
        default: 0,
      },
      images: {
        type: 'array',
        items: { type: 'string' },
        description:
          '本地参考图的绝对路径：i2v 取第一张为首帧，flf 取前两张为首尾帧；不传则用本对话最近生成的图片，取不到时用 sandbox_ls 找沙箱里的图片',
      },
    },
    required: ['prompt'],
  },
  run: async () => ({
    success: false,
    error:
      'video_gen_local 由本地 ComfyUI 执行（免费）——若看到本消息：①你正在用云端模型聊天（本地工具未授权给云端模型）②或 ComfyUI 未启动/本地 Wan 视频模型未装（去「办公室·本地模型」安装 + 「环境部署」启动）',
    tip: '装好本地 ComfyUI + Wan 视频模型后，LLM 调用本工具会自动生成 mp4',
  }),
});
