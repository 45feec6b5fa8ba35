// Linux only: there the desktop is simulated.
import { existsSync } from 'node:fs';
import sharp from 'sharp';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import * as bridge from '../../../../app/modules/main/processes/py_bridge';
import type { Step } from '../../../../app/modules/main/replay/records';
import type { Rect } from '../../../../standin/desktop/state';
import {
  begin,
  button,
  chat,
  done,
  movedBy,
  onWheel,
  openWindows,
  record,
  replay,
  SEND,
  show,
} from './scene';

const size = async (picture: string | Buffer) => {
  const { width, height } = await sharp(picture).metadata();
  return [width, height];
};

/** The files that the engine was given, with their size. */
let read: { file: string; size: unknown }[];
let answer: unknown;

beforeEach(() => {
  begin();
  read = [];
  answer = { text: '你好', words: [{ text: '你好', x: 300, y: 2, w: 40, h: 10 }] };
  vi.spyOn(bridge, 'send').mockImplementation(async (_command, args) => {
    const file = String(args?.['imagePath']);
    read.push({ file, size: await size(file) });
    if (answer instanceof Error) throw answer;
    return answer;
  });
});

const LIST: Rect = { x: 320, y: 250, width: 400, height: 100 };
/** The list, which lies above the button. */
const beside: Step = {
  regionOffX: LIST.x - SEND.x,
  regionOffY: LIST.y - SEND.y,
  regionW: LIST.width,
  regionH: LIST.height,
};
const lost = { status: 'failed', text: null, error: expect.stringMatching(/^锚点图找不到.*坚决不识别$/) };

it('the text beside a picture is read, as a chat and with its own picture if wanted', async () => {
  const step = await record('ocr', SEND, { ...beside, dialogSort: true, sendImage: true });
  openWindows(movedBy(chat(), 90, -30));
  const { steps, texts } = await replay({ ...step, label: '消息' });
  expect(steps).toMatchObject([{ status: 'ok', method: 'ocr_anchor_off', text: '你好', error: null }]);
  expect(texts).toMatchObject([
    { step: 1, label: '消息', text: '你好', dialog: '【我】你好', looksLikeDialog: false },
  ]);
  expect(await size(Buffer.from(texts[0]!.imageBase64!, 'base64'))).toEqual([400, 100]);
  expect(read).toMatchObject([{ file: expect.stringMatching(/vqr-ocr-\d+-1\.png$/), size: [400, 100] }]);
  expect(existsSync(read[0]!.file)).toBe(false);
});

describe('what lies beside a picture', () => {
  it('is searched further down, and seen at the first hit', async () => {
    const step = await record('image', SEND, beside);
    openWindows(chat({ controls: [] }));
    onWheel(turns => turns === 2 && show(button('发送', SEND)));
    const { steps, texts } = await replay(step);
    expect(steps).toMatchObject([{ method: 'image_anchor_off_scroll', text: null, error: null }]);
    expect(texts).toMatchObject([{ text: '', imageMime: 'image/jpeg' }]);
    expect(read).toEqual([]);
  });

  it('is read nowhere else', async () => {
    const step = { ...(await record('ocr', SEND, beside)), scrollFindMax: 1 };
    openWindows(chat({ controls: [] }));
    const tray = { ...step, tray: true };
    const other = { ...step, windowHwnd: null, windowTitle: 'none' };
    const { steps, texts } = await replay(step, other, tray);
    const method = 'ocr_anchor_not_found';
    expect(steps).toMatchObject([lost, lost, lost].map(result => ({ ...result, method })));
    expect([texts, read]).toEqual([[], []]);
    expect(done()).toMatchObject([{ type: 'move' }, { type: 'wheel', amount: -600 }]);
  });
});

it.each<[string, Partial<Step>, string, Rect | undefined]>([
  ['where its own picture is', { windowHwnd: '7' }, 'anchor_match', { ...SEND, x: SEND.x + 40 }],
  [
    'at its place in the window',
    { windowHwnd: '7', anchor: { width: 200, height: 50 } },
    'relative',
    { x: SEND.x + 78 - 100, y: SEND.y + 13 - 25, width: 200, height: 50 },
  ],
  [
    'at its old place',
    { windowHwnd: null, windowTitle: '', anchor: null },
    'abs_fallback',
    { x: SEND.x + 38 - 30, y: SEND.y + 13 - 15, width: 60, height: 30 },
  ],
  ['nowhere', { windowHwnd: null, windowTitle: '', absX: null }, 'none', undefined],
])('a region is read %s', async (_name, members, road, { width, height } = {} as Rect) => {
  const step = await record('ocr');
  openWindows(movedBy(chat(), 40));
  const { steps } = await replay({ ...step, ...members });
  expect(steps).toMatchObject([{ method: `ocr_${road}`, status: width ? 'ok' : 'failed' }]);
  expect(read.map(picture => picture.size)).toEqual(width ? [[width, height]] : []);
});

it('an engine that fails says why, and one that reads nothing has no news', async () => {
  const step: Step = { action: 'ocr', absX: 500, absY: 300, delayBefore: 0 };
  answer = { error: '模型缺失' };
  expect((await replay(step)).hint).toContain('第1步「」(OCR 引擎报错：模型缺失)');
  answer = new Error('Python 进程未启动');
  expect((await replay(step)).steps).toMatchObject([{ error: '执行失败：Python 进程未启动', text: null }]);
  answer = { text: '', words: [] };
  expect(await replay(step)).toMatchObject({ steps: [{ status: 'ok', text: '' }], texts: [] });
});
