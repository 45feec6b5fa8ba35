// Linux only: scripts stand in for the helper programs.
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { setScriptsDir } from '../../../../app/modules/main/data/rpa-paths';
import {
  humanizedScroll,
  physicalClick,
  physicalDrag,
  type ScrollOptions,
} from '../../../../app/modules/main/gui/rpa_click';
import * as host from '../../../../app/modules/main/gui/rpa_replay_host';
import { readDesktop, setDesktop } from '../../../../standin/desktop/state';
import { putPrograms } from '../../../programs';

// Other test files click, too, and share the usual folder.
const folder = mkdtempSync(join(tmpdir(), 'scripts-'));
setScriptsDir(folder);
const logFile = join(folder, 'rpa_debug.log');
const log = () =>
  readFileSync(logFile, 'utf8')
    .split('\n')
    .slice(0, -1)
    .map(line => line.replace(/^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z\] \[CLICK\] /, ''));

beforeEach(() => {
  if (existsSync(logFile)) rmSync(logFile);
  setDesktop();
});
afterEach(() => {
  host.dispose();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

describe('a click and a drag', () => {
  const roads = {
    'through the resident helper': () => host.ensure(),
    'through a helper of their own': () => {},
    'through the script': () => vi.stubEnv('VQR_NATIVE_DEBUG', '1'),
  };
  it.each(Object.entries(roads))('arrive %s', async (_name, prepare) => {
    prepare();
    const beats = vi.fn();
    const heart = setInterval(beats, 1);
    expect(await physicalClick(300.5, 299.5, 'doubleclick')).toBe(true);
    expect(await physicalClick(-3.5, 10, 'move')).toBe(true);
    expect(await physicalDrag(1, 2, 300, 400, 'right')).toBe(true);
    clearInterval(heart);
    expect(beats, 'the main process goes on meanwhile').toHaveBeenCalled();
    expect(readDesktop().events).toEqual([
      { type: 'click', button: 'double', x: 301, y: 300, hwnd: 65_538 },
      { type: 'move', x: -3, y: 10 },
      { type: 'drag', button: 'right', from: [1, 2], to: [300, 400], hwnd: 0 },
    ]);
  });

  it('are refused without a place', async () => {
    expect(await physicalClick(undefined, 3, 'click')).toBe(false);
    expect(await physicalDrag(1, 2, Number.NaN, 4)).toBe(false);
    expect(readDesktop().events).toEqual([]);
    expect(log()).toEqual([
      '拒绝点击：坐标非法 lx=undefined ly=3 action=click（上游窗口/坐标缺失，已跳过防乱点）',
      '拒绝拖拽：坐标非法 x1=1 y1=2 x2=NaN y2=4（已跳过防乱拖）',
    ]);
  });

  it('throw when the last road fails', async () => {
    vi.stubEnv('VQR_NATIVE_DEBUG', '1');
    putPrograms({ powershell: 'echo "no mouse" >&2; exit 3' });
    await expect(physicalClick(1, 2)).rejects.toThrow('退出码 3 no mouse');
    await expect(physicalDrag(1.5, 2, 3, 4, 'x|y')).rejects.toThrow('退出码 3');
    expect(log()).toEqual([
      expect.stringMatching(/^准备执行\(回退进程\): powershell .* -File ".*rpa_click.ps1" 1 2 left$/),
      '执行失败: px=1 py=2 btn=left error=退出码 3 stderr=no mouse',
      expect.stringMatching(/^准备执行拖拽\(回退进程\): .* 2 2 drag 3 4$/),
      '拖拽执行失败: x1=1.5 y1=2 x2=3 y2=4 btn=drag error=退出码 3',
    ]);
  });
});

describe('the wheel', () => {
  const isCancelled = () => true;
  it.each<[number, ScrollOptions, number[]]>([
    [0, {}, [120]],
    [-0.3, {}, [-120]],
    [-2.5, {}, [-120, -120]],
    [2.5, {}, [120, 120, 120]],
    [25, { fast: true }, [1200, 1200, 600]],
    [1, { times: 2, amtMin: 1.5, amtMax: 1.5 }, [120, 60, 120, 60]],
    [-1, { times: 0, amtMin: 0.2 }, [-60]],
    [1, { times: 1, amtMin: 12.5, fast: true }, [1200, 240, 60]],
    [1, { times: 1, amtMin: 12 }, [1440]],
    [3, { ctx: { isCancelled } }, []],
    [3, { times: 3, ctx: { isCancelled } }, []],
    [3, { fast: true, ctx: { isCancelled } }, [360]],
  ])('turns by %d with %j in %j', async (total, options, amounts) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const done = humanizedScroll(total, options);
    await vi.runAllTimersAsync();
    await done;
    expect(readDesktop().events.map(event => event.type === 'wheel' && event.amount)).toEqual(amounts);
  });

  it('shows life while it lasts', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
    const progress = vi.fn();
    const done = humanizedScroll(300, { ctx: { progress } });
    await vi.runAllTimersAsync();
    await done;
    expect(progress).toHaveBeenCalledWith(expect.objectContaining({ phase: 'heartbeat' }));
  });
});
