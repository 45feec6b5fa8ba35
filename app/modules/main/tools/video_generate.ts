// The film generator of the cloud service, offered to the model; the service does the work.
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'video_generate',
  description: `云端视频生成（云端视频模型，按秒扣积分）：生成一段短视频，清晰度由用户在页面选的卡片决定。异步生成，需 1 到 3 分钟，工具会等待并返回保存好的 mp4 路径。

【何时用】用云端模型生成全新视频，按清晰度和时长计费。

【不要用】剪切或拼接已有的视频。

【返回】视频文件路径。`,
  risk: 'write',
  parameters: {
    type: 'object',
    properties: {
      prompt: { type: 'string', description: '内容：主体、动作、场景、风格' },
      duration: {
        type: 'integer',
        minimum: 4,
        maximum: 15,
        description: '时长（秒）；用户没要求就不传',
        default: 10,
      },
      ratio: {
        type: 'string',
        enum: ['16:9', '9:16', '1:1', '4:3', '3:4', '21:9'],
        description: '画面比例；竖版短视频用 9:16；设了 image_mode 时自适应',
        default: '16:9',
      },
      image_mode: {
        type: 'string',
        enum: ['first_frame', 'last_frame', 'first_last_frame', 'reference_images'],
        description:
          'first_frame 让最近一张图动起来；last_frame 以最近一张图收尾；first_last_frame 以最近两张图为首尾；reference_images 以对话中最多 9 张图为参考。纯文生视频不传；图片自动从对话里取',
      },
      first_frame_image: {
        type: 'string',
        description: '以对话中哪张图开头，写图片后面括号里的文件名；只在用户指明时传，不传取最近发的一组图',
      },
      last_frame_image: {
        type: 'string',
        description: 'first_last_frame 时以哪张图收尾，写法同上；不传则自动选',
      },
    },
    required: ['prompt'],
  },
  run: async () => ({
    success: false,
    error:
      'video_generate 由服务端云端履约执行（按秒扣积分）——若看到本消息：①你正在用本地模型聊天（本地无免费视频替代，请换云端模型）②或云端未上架视频模型（请到「模型」页启用视频模型）',
    tip: '启用云端视频模型后，LLM 调用本工具会自动生成并保存 mp4',
  }),
});
