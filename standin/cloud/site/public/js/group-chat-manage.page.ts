// Leaving and disbanding a group chat.

const leave = () => {
  location.href = '/groups';
};

Object.assign(window, {
  exitGroup: leave,
  async disbandGroup(): Promise<void> {
    const { api } = window as unknown as { api(path: string, init: RequestInit): Promise<unknown> };
    const id = new URLSearchParams(location.search).get('id') ?? 'desktop';
    await api(`/groups/${id}`, { method: 'DELETE' });
    leave();
  },
});
