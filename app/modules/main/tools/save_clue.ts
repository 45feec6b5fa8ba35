// The tool that notes a point worth following up.
import { messageOf } from '../../../common/error-text';
import { addClue, NO_CATEGORY } from '../data/clues';
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'save_clue',
  description: `记录一条待跟进的线索。类别自由填写，任何场景都能用：购买意向、投诉、咨询、待办、灵感。值守或对话中出现值得后续跟进的点，就调它记下来。

category 填类别，content 填线索内容，contact 填对方是谁。线索存成用户本机的 Markdown 文件（线索目录下的 clues.md），不会上传。

【何时用】值守或对话中出现值得跟进的点。

【不要用】普通闲聊不需要记录。

【返回】是否已记录，带类别和内容摘要。`,
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      category: {
        type: 'string',
        description: '线索类别，自由填写，如"购买意向"、"用户投诉"、"咨询问题"、"待跟进"',
      },
      content: { type: 'string', description: '线索内容：对方的原话，或提炼后的要点' },
      contact: {
        type: 'string',
        description: '对方的名字，如聊天窗口顶部显示的名称；看不清就留空',
      },
    },
    required: ['category', 'content'],
  },
  run(params) {
    const { content } = params;
    const category = params.category || NO_CATEGORY;
    const contact = params.contact ?? '';
    if (!content) return { success: false, output: '线索内容为空，未记录' };
    try {
      const file = addClue(category, content, contact);
      const whom = contact && `（对象：${contact}）`;
      const output = `已记录线索【${category}】${whom}：${content}（已保存到本地：${file}）`;
      return { success: true, category, content, contact, output };
    } catch (error) {
      const message = messageOf(error);
      return {
        success: false,
        category,
        content,
        contact,
        output: `线索保存失败：${message}`,
        error: message,
      };
    }
  },
});
