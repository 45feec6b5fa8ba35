// Linux only: there the desktop is simulated.
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { startLine } from '../../../../app/modules/main/gui/start-line';
import * as children from '../../../../app/modules/main/processes/run-child';
import activateTool from '../../../../app/modules/main/tools/workspace_activate';
import launchTool from '../../../../app/modules/main/tools/workspace_launch';
import {
  changeDesktop,
  type DesktopWindow,
  readDesktop,
  setDesktop,
} from '../../../../standin/desktop/state';
import { bringUp } from '../../../../standin/desktop/windows';
import { putPrograms } from '../../../programs';
import { passShortWaits } from '../../../quick-waits';

const window = (hwnd: number, title: string, differences: Partial<DesktopWindow> = {}): DesktopWindow => ({
  ...{ hwnd, title, className: 'Window', pid: hwnd * 10, process: `program${hwnd}` },
  rect: { x: hwnd, y: 0, width: 300, height: 200 },
  ...differences,
});

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  passShortWaits();
  setDesktop({
    windows: [window(1, 'Notes'), window(2, 'Notes', { state: 'minimized' }), window(3, '')],
    // The program's own window, which gives it the right to bring up others.
    foreground: 0,
  });
});

describe('activating', () => {
  it.each([
    [{ hwnd: ' 2 ', windowTitle: 'x', pid: 10 }, 2, 'hwnd=2 title="Notes"', true],
    [{ hwnd: '3' }, 3, 'hwnd=3 title=""', true],
    [{ windowTitle: 'note' }, 1, 'title="note"', true],
    [{ windowTitle: 'Note', pid: 20 }, 2, 'pid=20', true],
    [{ pid: 20 }, 2, 'pid=20', null],
  ])('%j brings up window %i', async (params, hwnd, target, verified) => {
    const result = await activateTool.run(params);
    expect(result).toMatchObject({
      ...{ success: true, activated: true, target, note: '窗口已还原并带到前台' },
      foreground_title: hwnd === 3 ? '' : 'Notes',
      effect: { verified, method: 'foreground-check' },
    });
    expect(readDesktop().foreground).toBe(hwnd);
    if (!('windowTitle' in params && 'pid' in params && !('hwnd' in params)))
      expect(result).toMatchObject({
        window: { hwnd: `${hwnd}` },
        hint: expect.stringMatching(/ 窗口位置 \(\d,0\)，大小 300×200。要截这个窗口/),
      });
  });

  it.each([
    [{ pid: 0 }, 'MISSING_TARGET', '缺少定位参数'],
    [{ hwnd: '99', windowTitle: 'Notes' }, 'HWND_NOT_FOUND', '句柄 99 不在可见窗口里'],
  ])('%j is refused: %s', async (params, code, message) => {
    expect(await activateTool.run(params)).toMatchObject({
      success: false,
      error: { code, message: expect.stringContaining(message) },
      effect: { verified: null, method: 'none' },
    });
    expect(readDesktop().events).toEqual([]);
  });

  it('tells when there is no such window, and when another one with its title stays in front', async () => {
    setDesktop({ windows: readDesktop().windows, foreground: 1 });
    expect(await activateTool.run({ windowTitle: 'gone' })).toMatchObject({
      ...{ success: false, activated: false, effect_verified: false, window: null },
      hint: expect.stringMatching(/^【激活失败】/),
    });
    const foreground = (handles: string, title = 'Notes') =>
      putPrograms({
        powershell: `case $VQR_ACTION$VQR_SIGN in
          foreground) printf '${handles}\\t${title}' ;;
          hwnd) echo WAKE_OK ;;
          *) echo '2|Notes|W|1|0|0|5|5|0|0' ;;
        esac`,
      });
    foreground('1\\t1');
    expect(await activateTool.run({ hwnd: '2' })).toMatchObject({
      ...{ success: true, effect_verified: false },
      hint: expect.stringContaining('当前前台是「Notes」而不是目标'),
    });
    // Its own dialog.
    foreground('7\\t2', 'Save as');
    expect(await activateTool.run({ hwnd: '2' })).toMatchObject({ effect_verified: true });
    vi.unstubAllEnvs();
  });
});

describe('the line that starts a program', () => {
  beforeEach(() => void vi.stubEnv('VQR_TEST', 'C:\\R&D'));
  afterEach(() => vi.unstubAllEnvs());

  it.each([
    ['Chrome', '', 'start chrome'],
    ['WeChat', '/x', 'start "" "C:\\Program Files\\Tencent\\WeChat\\WeChat.exe" /x'],
    ['HTTPS://a.b/?c=1&d=2', '', 'start "" "HTTPS://a.b/?c=1&d=2"'],
    ['www.a.b', '', 'start "" "www.a.b"'],
    ['C:\\a b\\c.exe', '"d & e" f', 'start "" "C:\\a b\\c.exe" "d & e" f'],
    ['NOTEPAD.EXE', 'a', 'start NOTEPAD.EXE a'],
    ['constructor', '', 'start constructor'],
  ])('for %s %s is %s', (app, args, line) => {
    expect(startLine(app, args)).toEqual({ line, safe: line });
  });

  it('has its variables put in, and leaves no other to cmd', () => {
    expect(startLine('%VQR_TEST%\\a.exe', '100% %CMDCMDLINE:~-1%&b')).not.toHaveProperty('safe');
    expect(startLine('http://a/%VQR_TEST%%20', '')).toEqual({
      line: 'start "" "http://a/%VQR_TEST%%20"',
      safe: 'start "" "http://a/C:\\R&D%%cd:~,%20"',
    });
  });

  it.each([
    ['notepad & calc', ''],
    ['notepad', '| calc'],
    ['notepad', '> C:\\file'],
    ['notepad', 'a\ncalc'],
    ['notepad', '^" & calc "'],
    ['notepad', '%VQR_TEST%'],
    ['http://a" & calc "', ''],
    ['C:\\a.exe\r\ncalc', ''],
    ['a"b', '" & calc'],
  ])('does not come about from %j and %j', (app, args) => {
    expect(startLine(app, args)).not.toHaveProperty('safe');
  });
});

describe('launching', () => {
  it('tells of the process and the window that appear', async () => {
    const registerChild = vi.fn();
    expect(await launchTool.run({ app: ' notepad ', args: '"my file"' }, { registerChild })).toMatchObject({
      ...{ success: true, launched: 'notepad', cmd: 'start notepad "my file"', stdout: '', stderr: '' },
      ...{ launched_process: 'notepad', window: { title: 'notepad my file' } },
      effect: { verified: true, method: 'process-check' },
      hint: expect.stringMatching(
        /^【已确认启动】进程「notepad」.* 窗口已就绪：「notepad my file」位置 \(300,200\)/,
      ),
    });
    expect(registerChild).toHaveBeenCalledTimes(1);
  });

  it('is no failure when nothing is seen of it', async () => {
    putPrograms({ cmd: 'exit 1' });
    const result = await launchTool.run({ app: '微信' });
    vi.unstubAllEnvs();
    expect(result).toMatchObject({
      ...{ success: true, window: null, launched_process: '', effect_verified: false },
      note: expect.stringContaining('start返回码非零属常见现象'),
      hint: expect.stringMatching(/^【暂未看到进程】.*「微信」/),
    });
  });

  it.each([
    ['D:\\Tools\\paint.exe', 'paint'],
    ['D:\\Notes.txt', 'Notes.txt'],
  ])('knows %s by its own name', async (app, process) => {
    expect(await launchTool.run({ app })).toMatchObject({
      ...{ launched_process: process, window: { title: app }, effect_verified: true },
    });
  });

  it('takes no other process for a program with a short name', async () => {
    putPrograms({ cmd: 'exit 1' });
    const result = await launchTool.run({ app: 'D:\\Tools\\pro.exe' });
    vi.unstubAllEnvs();
    expect(result).toMatchObject({ launched_process: '', effect_verified: false });
  });

  it('counts nothing that ran before, but a window of it that comes up', async () => {
    putPrograms({ cmd: 'exit 1' });
    const app = 'painter';
    setDesktop({ windows: [window(1, 'Notes'), window(2, 'Picture', { process: app })], foreground: 1 });
    expect(await launchTool.run({ app })).toMatchObject({
      ...{ launched_process: app, window: { hwnd: '2' }, effect_verified: null },
      hint: expect.stringContaining('【本来就在运行】'),
    });
    putPrograms({ cmd: 'echo "no such file"; exit 1' });
    expect(await launchTool.run({ app: `D:\\Gone\\${app}.exe` })).toMatchObject({
      ...{ launched_process: app, effect_verified: false },
      hint: expect.stringMatching(/^【很可能没有启动】start 报告：no such file.*再重试。$/),
    });
    vi.unstubAllEnvs();
    vi.spyOn(children, 'runChild').mockImplementationOnce(async () => {
      changeDesktop(desktop => bringUp(desktop, desktop.windows[1]!));
      return { code: 0, signal: null, stdout: '', stderr: '' };
    });
    expect(await launchTool.run({ app })).toMatchObject({ effect_verified: true, window: { hwnd: '2' } });
  });

  it('tells what start says of a document that is not there, whatever else has its name', async () => {
    putPrograms({ cmd: 'echo "The system cannot find the file." >&2; exit 1' });
    expect(await launchTool.run({ app: 'D:\\Notes.txt' })).toMatchObject({
      ...{ launched_process: '', window: null, effect_verified: false },
      hint: expect.stringContaining('start 报告：The system cannot find the file.'),
    });
    vi.unstubAllEnvs();
  });

  it('takes a start that does not end, and of which nothing comes, for a program that is not there', async () => {
    const ended = { code: null, signal: 'SIGTERM', stdout: '', stderr: '', exceeded: 'time' } as const;
    vi.spyOn(children, 'runChild').mockResolvedValueOnce(ended);
    expect(await launchTool.run({ app: 'nonsense' })).toMatchObject({
      note: expect.stringContaining('Windows 很可能没有找到'),
    });
  });

  it.each([
    [{ app: ' ' }, 'MISSING_APP'],
    [{ app: 'notepad & calc' }, 'UNSAFE_COMMAND'],
    [{ app: 'cmd', args: '/c rd /s /q D:\\other' }, 'NEEDS_APPROVAL'],
    [{ app: 'cmd', args: '/c shutdown /s' }, 'DANGEROUS_COMMAND'],
  ])('%j is refused: %s', async (params, code) => {
    expect(await launchTool.run(params, { workspaceDir: 'D:\\ws' })).toMatchObject({
      success: false,
      error: { code },
    });
    expect(readDesktop().windows).toHaveLength(3);
  });
});
