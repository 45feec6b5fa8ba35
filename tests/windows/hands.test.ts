// Windows only: The agent's way through a real window, as the page goes it: each step says truly whether it worked.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type DesktopCapturerSource, desktopCapturer, type IpcMainInvokeEvent } from 'electron';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type * as Registry from '../../app/channels/registry';
import type { ExecuteReply, StepResult } from '../../app/common/tool-types';
import type * as ReplayHost from '../../app/modules/main/gui/rpa_replay_host';
import type * as WindowTarget from '../../app/modules/main/gui/window-target';
import type * as TextInjection from '../../app/modules/main/gui/workspace_text_inject';
import type * as ToolChannels from '../../app/modules/main/ipc/tools';
import type * as Program from '../../app/program';
import { setDesktop } from '../../standin/desktop/state';
import { ipcMain } from '../../standin/electron/ipc-main';
import { pictureOf } from '../../standin/electron/native-image';
import { realPowerShell } from '../real-powershell';
import {
  closeAll,
  hasDesktop,
  load,
  openProgram,
  openWindow,
  startSentinel,
  takeDesktop,
  until,
} from './desktop';

const SCREEN = { x: 0, y: 0, width: 1280, height: 800 };

describe.skipIf(!hasDesktop)('the agent at a real window', () => {
  const replay = load<typeof ReplayHost>('modules/main/gui/rpa_replay_host.js');
  const { listWindows } = load<typeof WindowTarget>('modules/main/gui/window-target.js');
  const { programDir } = load<typeof Program>('program.js');
  const page = { url: pathToFileURL(join(programDir, 'renderer', 'chat', 'index.html')).href };
  const folder = mkdtempSync(join(tmpdir(), 'form-'));
  let giveBack: () => void;

  /** Electron's stand-in knows only a simulated screen. */
  async function takeScreens() {
    const picture = await replay.capture(0, 0, SCREEN.width, SCREEN.height);
    const thumbnail = await pictureOf(sharp(Buffer.from(picture!, 'base64')));
    return [{ id: 'screen:0:0', display_id: '1', name: '', thumbnail } as DesktopCapturerSource];
  }

  async function step(type: string, params: object): Promise<StepResult> {
    const instruction = { instructions: { steps: [{ id: type, type, params }] }, permission_level: 'full' };
    const event = { senderFrame: page } as IpcMainInvokeEvent;
    const { results } = (await ipcMain.request('execute-tool', event, instruction)) as ExecuteReply;
    return results[0]!;
  }

  const contentOf = async (windowTitle: string) => {
    const { controls } = (await step('rpa_uia', { windowTitle })) as { controls?: { value: string }[] };
    return controls?.[0]?.value;
  };

  beforeAll(async () => {
    giveBack = await takeDesktop();
    await startSentinel();
    setDesktop({ monitors: [{ id: 1, name: 'screen', bounds: SCREEN, scaleFactor: 1 }] });
    vi.spyOn(desktopCapturer, 'getSources').mockImplementation(takeScreens);
    const { channels } = load<typeof Registry>('channels/registry.js');
    const mainWindow = { isDestroyed: () => true, webContents: { on() {} } };
    const deps = { channels, mainWindow, writeLog() {} };
    load<typeof ToolChannels>('modules/main/ipc/tools.js').register(deps as never);
  });
  afterAll(() => {
    replay.dispose();
    closeAll();
    giveBack();
  });

  it('starts a program, sees, clicks by number, types, scrolls to the end and takes a picture', async () => {
    const lines = Array.from({ length: 90 }, (_, line) => `${line} ${'x'.repeat((line * 37) % 90)}`);
    writeFileSync(join(folder, 'form.txt'), lines.join('\r\n'));
    const args = `"${join(folder, 'form.txt')}"`;
    const launch = await step('workspace_launch', { app: 'notepad', args });
    expect(launch).toMatchObject({ effect: { verified: true, method: 'process-check' } });
    const { title: windowTitle, pid } = launch['window'] as WindowTarget.ModelWindow;
    expect(windowTitle).toBe('form.txt - Notepad');
    // This one hides a part of the text, until a click brings the text to the front.
    openWindow('In front', 450, 200);
    await until(() => replay.findWindow('In front'));

    const bounds = (launch['window'] as WindowTarget.ModelWindow).rect;
    const observation = await step('gui_observe', { windowTitle, bounds });
    const elements = observation['elements'] as { element_id: number; controlType: string }[];
    const text = elements.find(({ controlType }) => controlType === 'ControlType.Edit')!;
    expect(await step('workspace_click', { element_id: text.element_id })).toMatchObject({
      ...{ success: true, element_type: 'ControlType.Edit' },
      effect: { verified: null, reason: expect.stringContaining('窗口不在最前面') },
    });
    expect(await step('workspace_type', { text: '你好 "$(a)" 😀', windowTitle })).toMatchObject({
      effect: { verified: true, method: 'uia-readback' },
      readback: expect.stringContaining('你好 "$(a)" 😀'),
    });
    expect(await step('workspace_scroll', { amount: 30 })).toMatchObject({ effect_verified: true });
    expect(await step('workspace_scroll', { amount: 1 })).toMatchObject({
      effect_verified: false,
      hint: expect.stringMatching(/^【滚不动】/),
    });
    const picture = await step('workspace_screenshot', { windowTitle });
    expect(picture).toMatchObject({ success: true, window: { title: windowTitle }, mime: 'image/png' });
    const { channels } = await sharp(Buffer.from(String(picture['base64']), 'base64')).stats();
    // Black text on white paper.
    expect(channels[0]).toMatchObject({ min: 0, max: 255 });
    process.kill(pid);
  });

  it('clicks nothing but the window that was observed or named, whatever comes up meanwhile', async () => {
    const place = [100, 400] as const;
    const isOpen = (title: string) => listWindows().some(window => window.title === title);
    const open = (title: string) => {
      openWindow(title, ...place);
      return until(() => replay.findWindow(title));
    };
    const observe = () => step('rpa_uia', { windowTitle: 'Bill', controlType: 'Button' });
    const clickFirst = () => step('workspace_click', { element_id: 1 });
    const refusal = (reason: string) => ({
      success: false,
      error: { message: expect.stringContaining(reason) },
    });

    await open('Bill');
    await observe();
    expect(await clickFirst()).toMatchObject({ success: true, element_name: 'Save' });
    await until(() => isOpen('Bill: button 102'));
    await step('workspace_scroll', { amount: 1 });
    await until(() => isOpen('Bill: wheel -120'));
    expect(await clickFirst()).toMatchObject(refusal('滚动过'));
    await observe();
    await open('Cover');
    expect(await clickFirst()).toMatchObject(refusal('是「Cover」，不是「Bill'));

    const { click } = replay;
    vi.spyOn(replay, 'click').mockImplementationOnce(async (...pointer) => {
      await open('Late');
      return click(...pointer);
    });
    const { hwnd } = listWindows().find(({ title }) => title.startsWith('Bill'))!;
    expect(await step('workspace_click', { hwnd, x: 300, y: 670 })).toMatchObject(
      refusal('是「Late」，不是「Bill'),
    );
    expect(['Bill: wheel -120', 'Cover', 'Late'].map(isOpen)).toEqual([true, true, true]);
  });

  it.skipIf(!realPowerShell)('the script that stands in for the typing program types the same', async () => {
    openProgram('notepad');
    const windowTitle = 'Untitled - Notepad';
    await until(() => replay.findWindow(windowTitle));
    const text = `Ab 你好 😀 'x' "y" \`z\` $(exit)|`;
    vi.stubEnv('VQR_NATIVE_DEBUG', '1');
    await load<typeof TextInjection>('modules/main/gui/workspace_text_inject.js').injectTextHumanized(text);
    vi.unstubAllEnvs();
    await until(async () => (await contentOf(windowTitle)) === text);
  });
});
