// Linux only: a script takes the place of the Python bridge.
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { app } from 'electron';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ProgressEvent, ToolContext, ToolResult } from '../../../../app/common/tool-types';
import { setVideoOutBase } from '../../../../app/modules/main/data/rpa-paths';
import { getDepsBase } from '../../../../app/modules/main/data/vqr-root';
import { shutdown, start } from '../../../../app/modules/main/processes/py_bridge';
import cloneTool from '../../../../app/modules/main/tools/clone_tts';
import { executeTool, getAllSchemas } from '../../../../app/modules/main/tools/index';
import voicesTool from '../../../../app/modules/main/tools/list_tts_voices';
import transcribeTool from '../../../../app/modules/main/tools/transcribe';
import ttsTool from '../../../../app/modules/main/tools/tts';
import videoTool from '../../../../app/modules/main/tools/video';
import { putPrograms } from '../../../programs';

/** Stands for the bridge: answers with what it was asked, or as the text says. */
const BRIDGE = `#!${process.execPath}
if (process.argv[2].startsWith('-')) process.exit(0);
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, args = {} } = JSON.parse(line);
  require('node:fs').writeFileSync(process.env.LAST_REQUEST, line);
  const say = reply => console.log(JSON.stringify(reply));
  if (args.text === 'refused') return say({ id, ok: true, data: { success: false, error: '没有网络' } });
  if (args.text === 'silent') return say({ id, ok: true, data: null });
  if (args.text === 'crash') return say({ id, ok: false, error: 'FFmpeg 崩溃' });
  if ([args.op, args.text].includes('wait')) return;
  say({ id, ok: true, data: { success: true, path: '/spoken.mp3', asked: args } });
});`;

const folder = mkdtempSync(join(tmpdir(), 'media-tools-'));
const film = join(folder, 'film.mp4');
const setPanelVoice = (config: string) =>
  writeFileSync(join(app.getPath('userData'), 'ball-config.json'), config);
const lastRequest = () => JSON.parse(readFileSync(join(folder, 'request'), 'utf8'));
const messageIn = ({ data }: ToolResult) => (data as { error?: string }).error;

beforeAll(async () => {
  writeFileSync(film, '');
  for (const name of ['小明', 'anna', 'a.b', 'empty']) {
    const voice = join(getDepsBase(), 'cosyvoice', 'voices', name, name === 'empty' ? 'x' : 'ref_16k.wav');
    mkdirSync(dirname(voice), { recursive: true });
    writeFileSync(voice, '');
  }
  putPrograms({ python: BRIDGE });
  vi.stubEnv('LAST_REQUEST', join(folder, 'request'));
  await start();
});
beforeEach(() => setPanelVoice('{}'));
afterAll(async () => {
  await shutdown();
  vi.unstubAllEnvs();
});

describe('video', () => {
  it('passes everything on, and tells how it goes', async () => {
    const events: ProgressEvent[] = [];
    const ctx = { step_id: 's1', progress: (event: ProgressEvent) => events.push(event) };
    const request = { op: 'dance', path: 7, outDir: folder, more: [1] };
    // A text where a path is asked for; an unknown operation is for the bridge to refuse.
    expect(await videoTool.run(request as never, ctx)).toMatchObject({
      success: false,
      summary: '参数不合规，未执行',
    });
    const { path: _path, ...rest } = request;
    expect(await videoTool.run(rest, ctx)).toMatchObject({ success: true, asked: rest });
    expect(messageIn(await videoTool.run({ op: 'tts', text: 'crash' }, ctx))).toBe('FFmpeg 崩溃');
    const stamp = { tool: 'video', step_id: 's1' };
    expect(events).toMatchObject([
      { ...stamp, phase: 'start', op: 'dance' },
      { ...stamp, phase: 'done', result: { success: true } },
      { ...stamp, phase: 'start', op: 'tts' },
      { ...stamp, phase: 'error', error: 'FFmpeg 崩溃' },
    ]);
  });

  it('finds files by the names that are listed', async () => {
    const { asked } = await videoTool.run(
      { op: 'dance', videoPath: 'film.mp4', images: [{ path: 'film.mp4', duration: 1 }, 'none.png'] },
      { workspaceDir: folder },
    );
    expect(asked).toMatchObject({ videoPath: film, images: [{ path: film, duration: 1 }, 'none.png'] });
    setVideoOutBase(folder);
    expect(await transcribeTool.run({ videoPath: 'film.mp4' })).toMatchObject({ asked: { videoPath: film } });
    setVideoOutBase('');
  });

  it('names every path that leads nowhere', async () => {
    const [missing, problem] = [
      join(folder, 'no.mp4'),
      async (call: object) => messageIn(await videoTool.run(call as never)),
    ];
    expect(await problem({ op: 'trim', videoPath: missing })).toBe(`video 视频文件不存在: ${missing}`);
    expect(await problem({ op: 'trim', videoPath: folder })).toBe(
      `video 路径是目录不是文件（请传具体文件名）: ${folder}`,
    );
    expect(await problem({ op: 'concat', clips: [folder, missing, film, { path: film }] })).toBe(
      `video concat 路径错误（共 4 段，有效 1 段）：
  - 不存在: ${missing}
  - 不存在: [object Object]
  - 是目录不是文件: ${folder}
请用上一步 video 工具返回的 output_path 值，不要自己拼/猜/同音字替换路径。`,
    );
    expect(await problem({ op: 'img_to_video', images: [{ path: film }, {}, ''] })).toContain(
      '共 3 张，有效 1 张',
    );
    expect(
      await problem({ op: 'img_to_video', images: [film, { path: film, duration: 1 }] }),
    ).toBeUndefined();
    expect(await problem({ op: 'compress' })).toBeUndefined();
  });
});

it.each<[string, (ctx: Partial<ToolContext>) => Promise<ToolResult>]>([
  ['video', ctx => videoTool.run({ op: 'wait' }, ctx)],
  ['clone_tts', ctx => cloneTool.run({ text: 'wait', voice: 'anna' }, ctx)],
])('%s keeps its step alive, and ends at a cancel', async (tool, run) => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  let isCancelled = false;
  const progress = vi.fn();
  const work = run({ progress, isCancelled: () => isCancelled });
  await vi.waitFor(() => {
    vi.advanceTimersByTime(60_000);
    expect(progress).toHaveBeenCalledWith(expect.objectContaining({ tool, phase: 'heartbeat' }));
  });
  isCancelled = true;
  vi.advanceTimersByTime(1000);
  expect(messageIn(await work)).toBe('已取消');
  await vi.waitFor(() => expect(lastRequest().cmd).toBe('cancel'));
  vi.useRealTimers();
});

describe('voices', () => {
  it('are listed', async () => {
    const { system, cloned } = await voicesTool.run();
    expect(system).toHaveLength(8);
    expect(cloned).toEqual(['anna', '小明'].sort((a, b) => a.localeCompare(b)).map(name => ({ name })));
    expect(await voicesTool.run({ all: true } as never)).toMatchObject({ success: false });
  });

  it.each([
    [undefined, '', 'zh-CN-XiaoxiaoNeural'],
    [' ', '{broken', 'zh-CN-XiaoxiaoNeural'],
    [undefined, '{"ttsVoice":"en-US-AriaNeural"}', 'en-US-AriaNeural'],
    [undefined, '{"ttsVoice":"cosy:anna"}', 'zh-CN-XiaoxiaoNeural'],
    [' zh-CN-YunxiNeural ', '{"ttsVoice":"cosy:anna"}', 'zh-CN-YunxiNeural'],
  ])('tts with %j and the panel’s %j takes %s', async (voice, panel, taken) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    setPanelVoice(panel);
    expect(await ttsTool.run({ text: ' a ', voice })).toMatchObject({
      ...{ success: true, audio_path: '/spoken.mp3', path: '/spoken.mp3', voice: taken, text: ' a ' },
    });
  });

  it.each([
    ['a', 'cosy:nobody', 'voice 是克隆音色（cosy:nobody）——请改用 clone_tts 工具配音，tts 只管系统音色'],
    ['a', 'anna', 'voice 是克隆音色（anna）'],
    ['a', 'empty', '无效系统音色 ID: empty（可用 list_tts_voices 查看可用系统音色）'],
    [' ', undefined, '缺少 text 参数'],
    ['refused', undefined, '没有网络'],
    ['silent', undefined, 'edge-tts 配音失败（检查网络/edge-tts 依赖）'],
  ])('tts refuses %j with %j', async (text, voice, error) => {
    expect(messageIn(await ttsTool.run({ text, voice }))).toContain(error);
  });

  it.each([
    [{ voice: ' cosy:anna' }, { voice: 'cosy:anna' }],
    [
      { emotion: ' ', speed: 3 },
      { voice: 'cosy:小明', speed: 2 },
    ],
    [
      { emotion: ' 请用广东话表达 ', speed: 0.2 },
      { voice: 'cosy:小明', speed: 0.5, instruct_text: '请用广东话表达' },
    ],
  ])('clone_tts asks for %j', async (params, asked) => {
    setPanelVoice('{"ttsVoice":" cosy:小明 "}');
    expect(await cloneTool.run({ text: 'a', ...params })).toMatchObject({
      success: true,
      voice: asked.voice,
    });
    expect(lastRequest().args).toEqual({ op: 'tts', text: 'a', ...asked, outDir: expect.any(String) });
  });

  it.each([
    [undefined, '未指定克隆音色'],
    ['cosy:', '未指定克隆音色'],
    ['a.b', '克隆音色名不合法: a.b'],
    ['empty', '克隆音色不存在: empty'],
  ])('clone_tts refuses %j', async (voice, error) => {
    setPanelVoice(`{"ttsVoice":"${voice === undefined ? 'zh-CN-XiaoxiaoNeural' : 'cosy:anna'}"}`);
    expect(messageIn(await cloneTool.run({ text: 'a', voice }))).toContain(error);
  });
});

it('transcribes with the small model that is there', async () => {
  const asked = { op: 'transcribe', videoPath: folder, modelSize: 'base' };
  expect(await transcribeTool.run({ videoPath: folder })).toMatchObject({ success: true, asked });
  expect(await transcribeTool.run({ videoPath: folder, modelSize: 'large' as 'base' })).toMatchObject({
    summary: '参数不合规，未执行',
  });
});

it('offers what the cloud or the page generates, and sends back what reaches the desktop', async () => {
  const shells = getAllSchemas().filter(({ name }) => /^(image|music|text|video)_gen/.test(name));
  expect(shells).toHaveLength(8);
  for (const { name, ...schema } of shells) {
    expect(schema).toMatchObject({ risk: 'write', timeoutMs: 60_000, concurrencySafe: false });
    const answer = await executeTool(name, { prompt: 'a', tags: 'a', n: 9 });
    expect(answer).toMatchObject({
      outcome: 'error',
      error: { message: expect.stringContaining(name), retryable: false },
    });
    expect((answer as ToolResult).hint).toBeTruthy();
  }
  const refused = { success: false, summary: '参数不合规，未执行' };
  expect(await executeTool('video_gen_local', { prompt: 'a', mode: 'x' })).toMatchObject(refused);
  expect(await executeTool('image_gen_local_sdxl', {})).toMatchObject(refused);
});
