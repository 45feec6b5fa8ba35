// What the workflow engine has made, and the LoRA files that it may use.
import { existsSync } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { shell } from 'electron';
import type { LoraFile, OutputFile } from '../../../channels/engines';
import { attempt } from '../../../common/attempt';
import { isFolder } from '../files/file-kind';
import { filesBelow } from '../files/files-below';
import { entriesOf } from '../files/folder-entries';
import { replaceFile } from '../files/replace-file';
import { wayInside } from '../files/way-inside';

const VIDEOS = ['.mp4', '.webm'];
const LISTED = 10;

/** The newest of the folder's own files. Those of its folders don't count. */
export async function listOutputs(
  folder: string,
  { sinceMs, ext }: { sinceMs?: unknown; ext?: unknown },
): Promise<OutputFile[]> {
  const since = Number(sinceMs) || 0;
  const wanted = Array.isArray(ext) && ext.length > 0 ? ext : VIDEOS;
  const ends = wanted.map(end => String(end).toLowerCase());
  const entries = await entriesOf(folder);
  const names = entries.filter(entry => entry.isFile()).map(({ name }) => name);
  const files = await Promise.all(
    names
      .filter(name => ends.some(end => name.toLowerCase().endsWith(end)))
      .map(name =>
        stat(join(folder, name)).then(
          ({ size, mtimeMs }) => [{ name, size, mtimeMs }],
          // It has gone meanwhile.
          () => [],
        ),
      ),
  );
  return files
    .flat()
    .filter(({ mtimeMs }) => mtimeMs >= since)
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
    .slice(0, LISTED);
}

/** LoRA files lie in one folder for each kind of model. Fails for a name that leads elsewhere. */
function basketFolder(modelsFolder: string, basket: unknown): string {
  const all = join(modelsFolder, 'loras');
  const folder = join(all, String(basket || ''));
  if (wayInside(all, folder) === undefined) throw new Error('LoRA 文件夹名不合法');
  return folder;
}

export async function listLoras(modelsFolder: string, basket: unknown): Promise<LoraFile[]> {
  const loras: LoraFile[] = [];
  for await (const { way, name } of filesBelow(basketFolder(modelsFolder, basket))) {
    if (/\.safetensors$/i.test(name)) loras.push({ name: way, base: name });
  }
  return loras;
}

export async function openBasket(modelsFolder: string, basket: unknown): Promise<void> {
  const folder = basketFolder(modelsFolder, basket);
  await mkdir(folder, { recursive: true });
  shell.openPath(folder);
}

/** Shows one file, or the folder where there is no such file. What is no folder is never opened: it might be run. */
export function openOutput(
  defaultFolder: string,
  { dir, filename, subfolder }: { dir?: unknown; filename?: unknown; subfolder?: unknown },
): void {
  const wanted = chosenOr(dir, defaultFolder);
  const folder = [wanted, defaultFolder].find(isFolder);
  if (!folder) throw new Error(`未找到输出目录：${wanted}`);
  const file = filename ? join(folder, String(subfolder || ''), String(filename)) : '';
  if (file && existsSync(file)) shell.showItemInFolder(file);
  else shell.openPath(folder);
}

const chosenOr = (folder: unknown, otherwise: string) =>
  String(folder ?? '').trim() ? String(folder) : otherwise;

/** The engine's addresses name the file behind them. */
const extensionIn = (url: string) =>
  /\.[a-z\d]+$/i.exec(attempt(() => new URL(url).searchParams.get('filename')) ?? '')?.[0].toLowerCase();

/** Fetches what the engine has made and answers where it lies. */
export async function saveOutput(url: string, name: unknown, targetDir: unknown): Promise<string> {
  const folder = chosenOr(targetDir, join(homedir(), 'Downloads'));
  await mkdir(folder, { recursive: true });
  const reply = await fetch(url);
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
  const base = String(name || 'vqr-generated').replace(/[^a-zA-Z\d._\-\u4e00-\u9fa5]/g, '_');
  const path = join(folder, base + (extensionIn(url) ?? '.png'));
  await replaceFile(path, new Uint8Array(await reply.arrayBuffer()));
  return path;
}
