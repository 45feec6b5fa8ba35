import { expect, test, vi } from 'vitest';
import { ballDesktopMembers, ballMembers } from '../../app/bridge/ball';
import { desktopMembers } from '../../app/bridge/desktop';
import { overlayMembers } from '../../app/bridge/overlay';
import { buildMembers } from '../../app/bridge/relay';
import { fakeIpc } from './fake-ipc';

// One context stands for the page's and the preload script's.
vi.mock('electron', () => ({
  contextBridge: { executeInMainWorld: ({ func }: { func(): unknown }) => func() },
}));

test('every set is complete, and the full set reaches each channel through one member', () => {
  const sizes = [desktopMembers, ballMembers, ballDesktopMembers, overlayMembers].map(
    table => Object.keys(table).length,
  );
  expect(sizes).toEqual([264, 31, 19, 6]);
  const channels = Object.values(desktopMembers).flatMap(member =>
    'value' in member || 'make' in member ? [] : Object.values(member)[0],
  );
  expect(new Set(channels).size).toBe(channels.length);
});

type Call = [member: string, args: unknown[], sent: unknown[]];

const desktopCalls: Call[] = [
  ['brainGitLog', ['/p', 5, 'surplus'], ['brain-git-log', '/p', 5]],
  ['getCloudUrl', ['surplus'], ['get-cloud-url']],
  ['showError', ['标题', '内容'], ['show-error', '标题', '内容']],
  ['answerApproval', [], ['approval-answer', { pendingId: '', outcome: '' }]],
  ['answerApproval', [7, 'allow'], ['approval-answer', { pendingId: '7', outcome: 'allow' }]],
  ['cancelExecuteTool', ['*'], ['cancel-execute-tool', { execute_id: '*' }]],
  ['memorySnapshot', [], ['memory-snapshot', {}]],
  ['getLocalStorageInfo', [], ['get-local-storage-info', { workspacePaths: [] }]],
  [
    'cleanLocalStorage',
    ['all', undefined, 0],
    ['clean-local-storage', { key: 'all', workspacePaths: [], logRetentionDays: 3 }],
  ],
  ['moveFloatingWindow', ['t', 1, 2], ['move-floating-window', { taskId: 't', x: 1, y: 2 }]],
  ['brainMemoryOps', ['/p', 'add'], ['brain-memory-ops', { rootPath: '/p', op: 'add' }]],
  ['sessionLoad', ['s'], ['vqr-session-load', 's', {}]],
  ['sessionAppend', ['s'], ['vqr-session-append', 's']],
  ['ensureComfyUINodes', [], ['ensure-comfyui-nodes', false]],
  ['ensureComfyUINodes', ['yes'], ['ensure-comfyui-nodes', true]],
  ['ollamaPull', ['u'], ['ollama-pull', 'u', '']],
  ['comfyuiImportModel', ['m'], ['comfyui-import-model', 'm', 'checkpoints']],
  ['saveRemoteMedia', ['u'], ['save-remote-media', 'u', '', '']],
  ['getVideoThumb', [], ['sandbox-video-thumb', '']],
  ['downloadComfyUIModel', ['u', 'f', 'd'], ['download-comfyui-model', 'u', 'f', 'd']],
];

const ballCalls: Call[] = [
  ['setBounds', [3, 4], ['assistant-ball-set-bounds', { width: 3, height: 4 }]],
  ['executeTool', ['e'], ['execute-tool', { execute_id: 'e', instructions: { steps: [] } }]],
  [
    'executeTool',
    ['e', [{ tool_call_id: 'c', tool: 'ls' }]],
    [
      'execute-tool',
      { execute_id: 'e', instructions: { steps: [{ id: 'c', type: 'ls', params: {}, description: 'ls' }] } },
    ],
  ],
];

const sets = [
  ...desktopCalls.map(call => [...call, desktopMembers] as const),
  ...ballCalls.map(call => [...call, ballMembers] as const),
  ['setBounds', [1, 2, 3, 4], ['overlay-set-bounds', { x: 1, y: 2, width: 3, height: 4 }], overlayMembers],
] as const;

test.each(sets)('%#: %s is packed for its channel', (name, args, expected, table) => {
  const { ipc, sent } = fakeIpc();
  const members = buildMembers(ipc, table) as unknown as Record<string, (...args: unknown[]) => unknown>;
  members[name]?.(...args);
  expect(sent).toEqual([expected]);
});

test('a subscription survives its callback and ends alone', () => {
  const { ipc, push } = fakeIpc();
  const { onModelProgress } = buildMembers(ipc, desktopMembers);
  const callback = vi.fn(() => {
    throw new Error('the page fails');
  });
  const end = onModelProgress(callback);
  onModelProgress(callback);
  push('model-progress', { done: 1 });
  expect(callback.mock.calls).toEqual([[{ done: 1 }], [{ done: 1 }]]);
  end();
  end();
  push('model-progress', { done: 2 });
  expect(callback).toHaveBeenCalledTimes(3);
});

test('update messages come under one subscription, docked tasks for the life of the page', () => {
  const { ipc, push } = fakeIpc();
  const members = buildMembers(ipc, desktopMembers);
  const onUpdate = vi.fn();
  const end = members.onUpdateMessage(onUpdate);
  push('update-downloaded');
  push('update-error', '断网');
  end();
  push('update-downloaded');
  expect(onUpdate.mock.calls).toEqual([
    [{ type: 'downloaded', data: undefined }],
    [{ type: 'error', data: '断网' }],
  ]);

  const onDock = vi.fn();
  expect(members.onDockTask(onDock)).toBeUndefined();
  push('dock-task', 'task-1');
  expect(onDock.mock.calls).toEqual([['task-1']]);
});

test('hooks see a run before it starts and cannot shape it', async () => {
  const { ipc, sent } = fakeIpc({ 'execute-tool': { results: [] } });
  const members = buildMembers(ipc, desktopMembers);
  const spoil = vi.fn((instruction: { execute_id?: string }) => {
    instruction.execute_id = 'changed';
    throw new Error('the hook fails');
  });
  const watch = vi.fn(() => sent.length);
  expect(members.registerExecuteToolHook('text')).toBe(false);
  expect([spoil, spoil, watch].map(members.registerExecuteToolHook)).toEqual([true, true, true]);

  const instruction = { execute_id: 'e', instructions: { steps: [] } };
  expect(await members.executeTool(instruction)).toEqual({ results: [] });
  expect(sent).toEqual([['execute-tool', { execute_id: 'e', instructions: { steps: [] } }]]);
  expect(spoil).toHaveBeenCalledTimes(1);
  expect(watch.mock.results).toEqual([{ type: 'return', value: 0 }]);
});

test('a background job is only asked to stop by its id', async () => {
  const { ipc, sent } = fakeIpc({ 'job-kill-local': new Error('no such channel') });
  const { jobKillLocal } = buildMembers(ipc, ballMembers);
  expect(await jobKillLocal('')).toEqual({ ok: false, error: '缺少 job_id' });
  expect(sent).toEqual([]);
  expect(await jobKillLocal('job_1')).toEqual({ ok: false, error: 'IPC 不可用' });
});

test('the page configuration is read from either form, and failures are answers', async () => {
  const load = (stored: unknown) =>
    buildMembers(fakeIpc({ 'store-get': stored }).ipc, desktopMembers).loadConfig();
  expect(await load('{"user":"a"}')).toEqual({ success: true, data: { user: 'a' } });
  expect(await load({ user: 'a' })).toEqual({ success: true, data: { user: 'a' } });
  expect(await load(undefined)).toEqual({ success: true, data: {} });
  expect(await load('{broken')).toMatchObject({ success: false, data: {}, error: expect.any(String) });

  const { ipc } = fakeIpc({ 'store-merge-config': new Error('磁盘已满') });
  expect(await buildMembers(ipc, desktopMembers).saveConfig({})).toEqual({
    success: false,
    error: '磁盘已满',
  });
});
