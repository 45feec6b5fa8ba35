// Turns the pending recording into a saved script and back, and tries it out before it is saved.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Failure } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { ImageAnchor, RecordedScript, ScriptStep, WaitAct } from '../../../common/recorded-script';
import type { ProgressEvent } from '../../../common/tool-types';
import * as scripts from '../data/rpa-script-store';
import { isFile } from '../files/file-kind';
import { makeFolder } from '../files/make-folder';
import { replaceFilesSync } from '../files/replace-file';
import { runSteps } from '../replay/engine';
import type { ReplayResult, ReplayScript } from '../replay/records';
import { _buildScript } from './build-script';
import { _hideOverlay } from './highlight';
import { openPanel } from './panel';
import { _ownPids } from './point-probe';
import type { PendingRecording, RecordedWaitAct, StepRecord } from './records';
import { _debugLog, _emit, _minimizeMainWindow, ANCHOR_H, ANCHOR_W, S } from './state';

const failure = (error: string): Failure => ({ success: false, error });
const NONE = '没有待保存的录制';

type Saved = { success: true; scriptName: string; count: number; path: string };

/** A missing name, folder or description is that of the recording. */
export async function savePending(
  name?: unknown,
  folder?: unknown,
  description?: unknown,
): Promise<Saved | Failure> {
  const pending = S._pendingSession;
  if (!pending) return failure(NONE);
  const present = scripts.splitRel(pending.name);
  const base = String(name ?? '').trim() ? scripts.sanitizeName(name) : present.base;
  const place = folder == null ? present.folder : scripts.sanitizeFolder(folder);
  const words = String(description ?? pending.description ?? '').trim();
  if (!base) return failure('名称不能为空');
  if (!words) return failure('说明不能为空——写一句"这个脚本能干什么"，以后挑脚本全靠它');

  const rel = scripts.joinRel(place, base);
  Object.assign(pending, { name: rel, description: words });
  const path = writeScript(pending, place, base);
  S._pendingSession = null;
  return { success: true, scriptName: `${rel}.json`, count: pending.steps.length, path };
}

/** The script that was opened stays whole until the new one is written. */
function writeScript(pending: PendingRecording, folder: string, base: string): string {
  const directory = scripts.resolveDir(folder);
  const path = join(directory, `${base}.json`);
  const images = imagesIn(pending.steps, base);
  logTexts('savePending', pending.steps);
  const script = { ..._buildScript(pending, false), name: base, description: pending.description };
  makeFolder(directory);
  const pictures = images.map(
    ([file, image]) => [join(directory, file), Buffer.from(image, 'base64')] as const,
  );
  const journal = join(directory, `${base}${scripts.SAVING}`);
  replaceFilesSync([...pictures, [path, JSON.stringify(script, null, 2)]], { journal });
  if (pending.editing && pending.originalName === pending.name) {
    const written = new Set(images.map(([file]) => file));
    const stale = attempt(() => scripts.imagesOf(directory, base), []).filter(file => !written.has(file));
    for (const file of stale) attempt(() => rmSync(join(directory, file)));
  }
  return path;
}

/** By the names under which the script knows them. */
const imagesIn = (steps: StepRecord[], base: string): [file: string, image: string][] =>
  steps.flatMap(({ action, anchorBase64, waitAct }, index) => {
    const button = action === 'wait_element' && waitAct?.type === 'anchor' && waitAct.anchorBase64;
    const images: [string, string | null | undefined | false][] = [
      [`${base}.anchor${index + 1}.png`, anchorBase64],
      [`${base}.anchorW${index + 1}.png`, button],
    ];
    return images.flatMap(([file, image]) => (image ? [[file, image] as [string, string]] : []));
  });

/** How long they are: what they say may be a password. */
function logTexts(what: string, steps: StepRecord[]): void {
  for (const [index, { action, text }] of steps.entries())
    if (action === 'type') _debugLog(`${what} step=${index + 1} text=${text.length}字`);
}

/** Replays the recording as it is now; changes meanwhile don't reach the replay. */
export async function testRunPending(): Promise<ReplayResult | Failure> {
  const pending = S._pendingSession;
  if (!pending) return failure(NONE);
  let script: ReplayScript;
  try {
    script = { ..._buildScript(pending, true), __watchPoll: true };
  } catch (error) {
    return failure(`打包试运行步骤失败: ${messageOf(error)}`);
  }
  logTexts('testRunPending', pending.steps);
  _minimizeMainWindow();
  const panel = S._panel;
  const ctx = {
    isCancelled: () => panel !== null && S._panel !== panel,
    progress: ({ note }: ProgressEvent) => _emit('custom-tip', { html: String(note ?? '') }),
  };
  try {
    return await runSteps(script, {}, _ownPids(), ctx);
  } finally {
    _emit('custom-tip', { html: '' });
    _hideOverlay();
  }
}

/** Opens a saved script in the panel, in place of whatever isn't saved there. */
export async function editSaved(
  file: unknown,
): Promise<{ success: true; name: string; count: number } | Failure> {
  if (S._session || S._stopping) return failure('正在录制中，请先结束录制');
  const { folder, base } = scripts.splitRel(file);
  const name = scripts.joinRel(folder, base);
  if (!name) return failure('参数缺失');
  const path = scripts.resolveScriptFile(file);
  if (!existsSync(path)) return failure('脚本不存在');
  let script: Partial<RecordedScript>;
  try {
    script = scripts.readScriptFile(path) as RecordedScript;
  } catch (error) {
    return failure(`脚本解析失败：${messageOf(error)}`);
  }
  const steps = (script.steps ?? []).map(recordOf);
  S._pendingSession = {
    name,
    createdAt: script.createdAt || new Date().toISOString(),
    steps,
    editing: true,
    originalName: name,
    description: script.description || '',
  };
  S._editingAppend = false;
  openPanel();
  _emit('loaded', { name, count: steps.length });
  return { success: true, name, count: steps.length };
}

/** A lost picture leaves its step without one. Fails for one that can't be read just now: the next save would lose it. */
function readImage({ base64, imageFile }: { base64?: string | null; imageFile?: string }): string | null {
  if (base64) return base64;
  const file = scripts.resolveImageFile(imageFile);
  return file && isFile(file) ? readFileSync(file, 'base64') : null;
}

function recordOf(step: ScriptStep, position: number): StepRecord {
  const anchor: Partial<ImageAnchor> = step.anchor ?? {};
  const { windowHwnd, windowRect, element, waitRegion, appearAct, waitAct, relX, relY, ...saved } = step;
  return {
    ...saved,
    order: position + 1,
    tray: Boolean(step.tray),
    windowTitle: step.windowTitle || '',
    windowHwnd: windowHwnd ?? null,
    windowRect: windowRect ?? null,
    element: element ?? null,
    relX: relX ?? null,
    relY: relY ?? null,
    delayBefore: step.delayBefore || 0,
    ms: step.ms || 0,
    text: step.text || '',
    combo: step.combo || '',
    anchorBase64: readImage(anchor),
    anchorW: anchor.width || ANCHOR_W,
    anchorH: anchor.height || ANCHOR_H,
    anchorOffX: anchor.offsetX ?? null,
    anchorOffY: anchor.offsetY ?? null,
    anchorPhysW: anchor.physW ?? null,
    anchorPhysH: anchor.physH ?? null,
    waitRegion: waitRegion ?? null,
    waitAct: waitActOf(waitAct),
    appearAct: appearAct ?? null,
  };
}

function waitActOf(saved: WaitAct | undefined): RecordedWaitAct | null {
  if (!saved?.type) return null;
  if (saved.type !== 'anchor') return { ...saved };
  const { type, action, relX, relY, width, height } = saved;
  return { type, action, relX, relY, anchorBase64: readImage(saved), anchorW: width, anchorH: height };
}

export { listFolders, listScriptsTree as listScripts } from '../data/rpa-script-store';

export const rename = (oldFile: unknown, newFile: unknown) =>
  oldFile && newFile ? scripts.renameScript(oldFile, newFile) : failure('参数缺失');

export const deleteScript = (file: unknown) => (file ? scripts.deleteScript(file) : failure('参数缺失'));
