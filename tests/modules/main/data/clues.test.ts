import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app, BrowserWindow } from 'electron';
import { encode } from 'iconv-lite';
import { beforeEach, describe, expect, it } from 'vitest';
import { clueMdEntry, parseClueMd } from '../../../../app/modules/main/data/clues';
import { setVideoOutBase } from '../../../../app/modules/main/data/rpa-paths';
import type { OverlayDeps } from '../../../../app/modules/main/ipc/deps';
import { register as registerMedia } from '../../../../app/modules/main/ipc/sandbox-media';
import { register as registerSave } from '../../../../app/modules/main/ipc/sandbox-save';
import saveClue from '../../../../app/modules/main/tools/save_clue';
import { preparedAnswers } from '../../../../standin/electron/dialog';
import { channels, request } from '../../../channels';

const deps = { channels, mainWindow: new BrowserWindow() } as unknown as OverlayDeps;
registerMedia(deps);
registerSave(deps);

let sandbox: string;
let file: string;
const listed = async () => {
  const reply = await request('wechat-clue-list');
  return reply.success ? reply.clues : reply.error;
};

beforeEach(async () => {
  sandbox = mkdtempSync(join(tmpdir(), 'clues-'));
  file = join(sandbox, 'clues.md');
  app.setPath('documents', mkdtempSync(join(tmpdir(), 'documents-')));
  setVideoOutBase(sandbox);
  await request('wechat-clue-set-dir', '');
});

describe('the format', () => {
  it('keeps ordinary clues as they always were', () => {
    expect(clueMdEntry('a"b\\', '一\n\n二', '2026-01-02 03:04:05', '王')).toBe(
      `<!--CLUE category="a\\"b\\\\" time="2026-01-02 03:04:05" contact="王"-->
### a"b\\ · 王 · 2026-01-02 03:04:05

一

二

<!--ENDCLUE-->

`,
    );
  });

  it.each([
    ['购买意向', '要十台', '王'],
    ['" time="x"-->', '# 标题\n正文', '"-->\\'],
    ['c:\\"new"', '', ''],
    ['a', '前\n<!--CLUE category="x" time="y"-->\n后', ''],
  ])('reads back %j', (category, content, contact) => {
    const text = clueMdEntry(category, content, 't', contact);
    const clue = { category, content, contact, created_at: 't' };
    expect(parseClueMd(`${text}自己的笔记\n${text}`)).toEqual([clue, clue]);
  });

  it('lists clues whose texts would end them early', () => {
    const entry = clueMdEntry('a\r\nb', '<!--ENDCLUE-->\n后\n<!--ENDCLUE--> x', 't\u2028', 'c\nd');
    expect(parseClueMd(entry + entry)).toHaveLength(2);
    expect(parseClueMd(entry)[0]).toEqual({
      category: 'a b',
      content: '<!--ENDCLUE-->\n后\n <!--ENDCLUE--> x',
      contact: 'c d',
      created_at: 't ',
    });
  });
});

it('notes clues in the sandbox and never leaves half a file', async () => {
  expect(await listed()).toEqual([]);
  writeFileSync(file, ' \n');
  linkSync(file, join(sandbox, 'before'));
  expect(await saveClue.run({ category: '', content: '要十台', contact: '王' })).toMatchObject({
    success: true,
    category: '未分类',
    output: `已记录线索【未分类】（对象：王）：要十台（已保存到本地：${file}）`,
  });
  expect(readFileSync(join(sandbox, 'before'), 'utf8')).toBe(' \n');
  expect(readFileSync(file, 'utf8')).toMatch(/^# 线索\n\n<!--CLUE /);
  expect(await saveClue.run({ category: 'x', content: '' })).toMatchObject({
    success: false,
    output: '线索内容为空，未记录',
  });
  expect(await listed()).toMatchObject([
    { content: '要十台', created_at: expect.stringMatching(/^\d{4}(-\d\d){2} \d\d(:\d\d){2}$/) },
  ]);

  expect(await request('wechat-clue-clear')).toEqual({ success: true });
  expect(readFileSync(file, 'utf8')).toBe('# 微信客服线索\n\n');
  rmSync(file);
  mkdirSync(file);
  const failed = await saveClue.run({ category: 'x', content: 'y' });
  expect(failed).toMatchObject({ success: false, output: expect.stringMatching(/^线索保存失败：.*EISDIR/) });
});

it('adds to a file that was saved in another encoding and without its last line break', async () => {
  writeFileSync(file, encode(`# 我的线索\n\n${clueMdEntry('咨询', '价格', 't').trimEnd()}`, 'gbk'));
  await saveClue.run({ category: '投诉', content: '太慢' });
  expect(await listed()).toMatchObject([{ category: '咨询' }, { category: '投诉' }]);
  expect(readFileSync(file, 'utf8')).toMatch(/^# 我的线索/);
});

describe('clues of earlier versions', () => {
  const older = '[{"category": "", "content": "a", "created_at": "昨天"}, {"category": "b"}]';

  it.each([
    ['at the first listing', () => {}, 2],
    ['before a new one is added', () => saveClue.run({ category: 'c', content: 'c' }), 3],
  ])('are taken over %s', async (_when, act, count) => {
    writeFileSync(join(sandbox, 'clues.json'), older);
    await act();
    const clues = await listed();
    expect(clues).toHaveLength(count);
    expect(clues[0]).toEqual({ category: '未分类', content: 'a', created_at: '昨天', contact: '' });
    expect(readdirSync(sandbox)).toEqual(['clues.md']);
  });

  it.each(['[]', '{}', '[{'])('stay when they are %s', async text => {
    writeFileSync(join(sandbox, 'clues.json'), text);
    expect(await listed()).toEqual([]);
    expect(readdirSync(sandbox)).toEqual(['clues.json']);
  });

  it('are copied from the documents once', async () => {
    const folder = join(app.getPath('documents'), '评论员线索');
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'clues.md'), clueMdEntry('a', 'b', 'c'));
    expect(await listed()).toHaveLength(1);
    expect(existsSync(join(folder, 'clues.md'))).toBe(true);
  });
});

it('moves to the folder that the user picks while it is there', async () => {
  const chosen = mkdtempSync(join(tmpdir(), 'chosen-'));
  const byDefault = { success: true, dir: sandbox };
  preparedAnswers.showOpenDialog = [{ canceled: true }, { filePaths: [chosen] }];
  expect(await request('wechat-clue-pick-dir')).toEqual({ success: true, canceled: true, dir: '' });
  expect(await request('wechat-clue-get-dir')).toEqual(byDefault);
  expect(await request('wechat-clue-pick-dir')).toEqual({ success: true, dir: chosen });
  expect(await request('wechat-clue-get-dir')).toEqual({ success: true, dir: chosen });
  rmSync(chosen, { recursive: true });
  expect(await request('wechat-clue-set-dir', chosen)).toEqual(byDefault);
  expect(existsSync(chosen)).toBe(false);
});
