// The tool that shows the user a notification of the system.
import { Notification } from 'electron';
import { defineTool } from './tool-sdk';

/**
 * Shows a system notification through Electron and returns at once, without waiting for the user
 * to see or click it, so the result tells nothing about a reaction; a missing body is replaced by
 * an empty one.
 */
export default defineTool({
  name: 'workspace_notify',
  description: 'Show a Windows system notification (title + body).',
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      title: { type: 'string', description: '通知**标题**（一句话，如"报告已生成"）' },
      body: { type: 'string', description: '通知**正文**（可选，补充说明，如文件名或下一步）' },
    },
    required: ['title'],
  },
  run({ title, body }) {
    new Notification({ title, body: body ?? '' }).show();
    return {
      success: true,
      hint: '【已发送】通知已弹出给用户。**本步已完成，不要重复发送同一通知**（会骚扰用户）。后续步骤直接继续，不用等用户确认。',
    };
  },
});
