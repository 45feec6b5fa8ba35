// The tool that reads the icons beside the clock: which programs have one, whether one shows up, and whether one
// flickers, as a chat program's does when a message has come.
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { sleep } from '../../../common/sleep';
import { send } from '../processes/py_bridge';
import { defineTool } from './tool-sdk';

interface TrayEntry {
  name: string;
  /** Another one for another picture. */
  bitmap?: unknown;
}

interface Icons {
  success: true;
  apps: TrayEntry[];
  count: unknown;
  visible_count: unknown;
  /** Null where the hidden icons can't be read, as on Windows 11 while they are folded. */
  overflow_count: unknown;
}

type Scan = Icons | { success: false; error: string; apps: [] };

const SCAN_MS = 10_000;
const WATCH_MS = 30_000;
const FLICKER_WATCH_MS = 25_000;
/** A click on the icon, or icons that change places, change the picture once or twice. */
const FLICKER_CHANGES = 3;

export default defineTool({
  name: 'tray_watcher',
  description: [
    '扫描系统托盘图标（可见区 + 折叠溢出区），检测正在运行的程序；还能通过比较图标位图检测消息闪烁。',
    '【何时用】查看托盘里有哪些程序在运行；监控微信、QQ、钉钉等聊天软件有没有新消息；等待某个程序启动。',
    '【不要用】操作界面（点击、输入、滚动），或关闭程序。',
    '【返回】scan：图标列表和数量；watch：目标应用是否在托盘中（active）；watch_bitmap：图标是否闪烁（flicker），true = 有新消息',
  ].join('\n'),
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      action: {
        type: 'string',
        description:
          '操作: scan（扫描托盘图标列表）, watch（监控指定应用是否活跃）, watch_bitmap（监控应用图标闪烁，如微信消息通知）',
      },
      app: { type: 'string', description: '要监控的应用名（watch时必填），如 "微信"、"QQ"、"钉钉"' },
      interval: { type: 'number', description: '监控轮询间隔（毫秒），默认2000' },
      singleShot: {
        type: 'boolean',
        description: '单次检测模式（watch时可选），检测到目标应用即返回，不持续轮询（默认false）',
      },
    },
    required: ['action'],
  },
  run({ action, app, interval, singleShot }) {
    const every = (usual: number) => (interval && interval > 0 ? interval : usual);
    if (action === 'scan') return scanTray();
    if (action === 'watch') return watchApp(app, every(2000), singleShot === true);
    if (action === 'watch_bitmap') return watchBitmapFlicker(app, every(500));
    throw new Error(`未知操作: ${action}，支持 scan/watch/watch_bitmap`);
  },
});

async function scanTray(): Promise<Scan> {
  const fail = (error: string): Scan => ({ success: false, error, apps: [] });
  try {
    const reply = await send('tray_scan', {}, SCAN_MS);
    if (!isRecord(reply)) return fail('托盘扫描失败: 没有返回数据');
    const { error, apps, count = 0, visible_count = 0, overflow_count = 0 } = reply;
    if (error) return fail(String(error));
    return { success: true, apps: (apps ?? []) as TrayEntry[], count, visible_count, overflow_count };
  } catch (error) {
    return fail(`托盘扫描失败: ${messageOf(error)}`);
  }
}

/** What is true of a program without an icon, unless the icon may be among those that can't be read. */
const withoutIcon = (sign: 'active' | 'flicker', { overflow_count }: Icons, message = '') =>
  overflow_count === null
    ? { [sign]: null, message: '可见的图标里没有它，但它可能在折叠的隐藏图标里，那里要用户展开后才能读到。' }
    : { [sign]: false, ...(message && { message }) };

const entryOf = (app: string, apps: TrayEntry[]) => apps.find(({ name }) => name.includes(app));
const namesOf = (apps: TrayEntry[]) => apps.map(({ name }) => name);

/** Scans again and again until the time is up or a scan decides. Failed ones decide nothing. */
async function poll<Result>(
  budgetMs: number,
  interval: number,
  decide: (scan: Icons, waitedMs: number) => Result | undefined,
): Promise<Result | undefined> {
  const start = Date.now();
  while (Date.now() - start < budgetMs) {
    await sleep(interval);
    const scan = await scanTray();
    const result = scan.success ? decide(scan, Date.now() - start) : undefined;
    if (result) return result;
  }
  return undefined;
}

async function watchApp(app: string | null | undefined, interval: number, singleShot: boolean) {
  if (!app) throw new Error('watch 需要 app 参数');
  const first = await scanTray();
  if (!first.success) return first;
  const allApps = namesOf(first.apps);
  if (entryOf(app, first.apps)) return { success: true, app, active: true, allApps };
  if (singleShot) return { success: true, app, ...withoutIcon('active', first), allApps };

  let last = first;
  const seen = await poll(WATCH_MS, interval, (scan, waitedMs) => {
    last = scan;
    const { apps } = scan;
    return entryOf(app, apps) && { success: true, app, active: true, waitedMs, allApps: namesOf(apps) };
  });
  const missing = withoutIcon('active', last, '超时未检测到目标应用');
  return seen ?? { success: true, app, ...missing, waitedMs: WATCH_MS };
}

async function watchBitmapFlicker(app: string | null | undefined, interval: number) {
  if (!app) throw new Error('watch_bitmap 需要 app 参数');
  const first = await scanTray();
  if (!first.success) return first;
  const entry = entryOf(app, first.apps);
  if (!entry) return { success: true, app, ...withoutIcon('flicker', first, `目标应用 "${app}" 未在托盘中`) };

  let last = entry.bitmap;
  let changes = 0;
  const flicker = await poll(FLICKER_WATCH_MS, interval, ({ apps }, waitedMs) => {
    const bitmap = entryOf(app, apps)?.bitmap ?? last;
    if (bitmap === last) return undefined;
    last = bitmap;
    changes += 1;
    if (changes < FLICKER_CHANGES) return undefined;
    const bitmaps = { from_bitmap: entry.bitmap, to_bitmap: bitmap };
    return { success: true, app, flicker: true, reason: 'bitmap_changed', ...bitmaps, changes, waitedMs };
  });
  const message = `25秒内未检测到图标闪烁（位图变化 ${changes} 次，<${FLICKER_CHANGES} 视为点击/重排抖动）`;
  return flicker ?? { success: true, app, flicker: false, waitedMs: FLICKER_WATCH_MS, changes, message };
}
