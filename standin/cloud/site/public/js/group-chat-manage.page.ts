// Leaving and disbanding a group chat.
import { VQDialog } from '../../../front-end/dialogs';

const leave = () => {
  location.href = '/groups';
};

Object.assign(window, {
  exitGroup: leave,
  async disbandGroup(): Promise<void> {
    const { api } = window as unknown as { api(path: string, init: RequestInit): Promise<unknown> };
    const question = '群聊和它的消息会一起删除，无法恢复。';
    if (!(await VQDialog.confirm(question, { title: '解散群聊？', okText: '解散' }))) return;
    const id = new URLSearchParams(location.search).get('id') ?? 'desktop';
    await api(`/groups/${id}`, { method: 'DELETE' });
    leave();
  },
});
