// The files of the recording folder: the scripts in it and one level of folders below, each with its anchor images. The
// only way from a script's name to a file.
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Failure } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { cleanName, type RecordedScript } from '../../../common/recorded-script';
import { writeRecord } from '../files/json-file';
import { renameWhenFreeSync } from '../files/rename';
import { wayInside } from '../files/way-inside';
import { getScriptsDir } from './rpa-paths';

export interface ListedScript {
  /** How everybody names the script: its folder, if any, and its file. */
  name: string;
  label: string;
  steps: number;
  createdAt: string;
  folder: string;
  description: string;
}

export { cleanName as sanitizeFolder, cleanName as sanitizeName };

const withoutEnding = (name: string) => name.replace(/\.json$/i, '');

/** The name inside the folder stays as it is: older files have dots and blanks in theirs. */
export function splitRel(rel: unknown): { folder: string; base: string } {
  const path = withoutEnding(String(rel ?? '').replaceAll('\\', '/'));
  const end = path.lastIndexOf('/');
  return { folder: cleanName(path.slice(0, Math.max(end, 0))), base: path.slice(end + 1) };
}

export const joinRel = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

export const resolveDir = (folder: unknown): string => join(getScriptsDir(), cleanName(folder));

export function resolveScriptFile(rel: unknown): string {
  const { folder, base } = splitRel(rel);
  return join(resolveDir(folder), `${base}.json`);
}

/** The file of an anchor image, which scripts name from the recording folder; nothing for one that lies elsewhere. */
export function resolveImageFile(reference: unknown): string | undefined {
  if (typeof reference !== 'string' || !reference) return undefined;
  const root = getScriptsDir();
  const file = join(root, reference);
  return wayInside(root, file) ? file : undefined;
}

const readJson = (file: string): unknown => JSON.parse(readFileSync(file, 'utf8'));

export const readScript = (rel: unknown): Partial<RecordedScript> | null =>
  attempt(() => readJson(resolveScriptFile(rel)) as RecordedScript, null);

/** Other features keep their records in the same folder. */
function _isRealScript(content: unknown): content is Record<string, unknown> & { steps: unknown[] } {
  if (!isRecord(content) || !Array.isArray(content['steps'])) return false;
  const [first] = content['steps'];
  return content['steps'].length === 0 || (isRecord(first) && typeof first['action'] === 'string');
}

/** A folder that somebody else made may have a name under which no script of it could be opened. */
const foldersIn = (root: string) =>
  readdirSync(root, { withFileTypes: true })
    .filter(entry => entry.isDirectory() && cleanName(entry.name) === entry.name)
    .map(({ name }) => name);

function scriptsIn(folder: string): ListedScript[] {
  const directory = resolveDir(folder);
  const files = attempt(() => readdirSync(directory), []).filter(file => file.endsWith('.json'));
  return files.flatMap(file => {
    const content = attempt(() => readJson(join(directory, file)));
    if (!_isRealScript(content)) return [];
    const { name, createdAt, description, steps } = content;
    return {
      name: joinRel(folder, file),
      label: String(name || withoutEnding(file)),
      steps: steps.length,
      createdAt: String(createdAt ?? ''),
      folder,
      description: typeof description === 'string' ? description : '',
    };
  });
}

export function listScriptsTree(): { success: true; scripts: ListedScript[] } | Failure {
  try {
    const root = getScriptsDir();
    if (!existsSync(root)) return { success: true, scripts: [] };
    return { success: true, scripts: ['', ...foldersIn(root)].flatMap(scriptsIn) };
  } catch (error) {
    return failure(messageOf(error));
  }
}

export function listFolders(): { success: true; folders: string[] } | Failure {
  try {
    const root = getScriptsDir();
    return { success: true, folders: existsSync(root) ? foldersIn(root) : [] };
  } catch (error) {
    return failure(messageOf(error));
  }
}

const failure = (error: string): Failure => ({ success: false, error });

/** What belongs to a script besides its own file. */
export const imagesOf = (directory: string, base: string) =>
  readdirSync(directory).filter(file => file.startsWith(`${base}.anchor`) && file.endsWith('.png'));

/** Moves what can be moved, and answers what was. */
const moveImages = (directory: string, from: string, to: string): string[] =>
  imagesOf(directory, from).filter(file =>
    attempt(() => {
      renameWhenFreeSync(join(directory, file), join(directory, to + file.slice(from.length)));
      return true;
    }),
  );

/** Only images that could not be moved keep their references. */
function renameReferences(steps: unknown, from: string, to: string, kept: ReadonlySet<string>): void {
  if (!Array.isArray(steps)) return;
  for (const holder of steps.flatMap(step => [step?.anchor, step?.waitAct])) {
    const image: unknown = holder?.imageFile;
    if (typeof image === 'string' && image.startsWith(`${from}.anchor`) && !kept.has(image))
      holder.imageFile = to + image.slice(from.length);
  }
}

/** A script never changes its folder. One that can't be written under its new name keeps the old one. */
export function renameScript(
  oldRel: unknown,
  newBase: unknown,
): { success: true; newName: string; renamedAnchors: number } | Failure {
  const { folder, base } = splitRel(oldRel);
  const name = cleanName(withoutEnding(String(newBase ?? '')));
  if (!base || !name) return failure('参数缺失或新名称不合法');
  const directory = resolveDir(folder);
  const from = join(directory, `${base}.json`);
  const to = join(directory, `${name}.json`);
  if (!existsSync(directory)) return failure('脚本目录不存在');
  if (!existsSync(from)) return failure('原脚本不存在');
  if (name !== base && existsSync(to)) return failure('已存在同名脚本');

  const script = attempt(() => readJson(from));
  if (!isRecord(script)) return failure('脚本解析失败：文件内容不是脚本');
  const moved = moveImages(directory, base, name);
  const newName = joinRel(folder, name);
  const kept = name === base ? [] : imagesOf(directory, base).map(file => joinRel(folder, file));
  renameReferences(script['steps'], joinRel(folder, base), newName, new Set(kept));
  try {
    writeRecord(to, { ...script, name });
    if (name !== base) rmSync(from);
  } catch (error) {
    if (name !== base) rmSync(to, { force: true });
    moveImages(directory, name, base);
    throw error;
  }
  return { success: true, newName: `${newName}.json`, renamedAnchors: moved.length };
}

export function deleteScript(rel: unknown): { success: true; deletedAnchors: number } | Failure {
  const { folder, base } = splitRel(rel);
  if (!base) return failure('参数缺失');
  const directory = resolveDir(folder);
  const file = join(directory, `${base}.json`);
  if (!existsSync(directory)) return failure('脚本目录不存在');
  if (!existsSync(file)) return failure('脚本不存在');
  rmSync(file);
  const deleted = imagesOf(directory, base).filter(image =>
    attempt(() => {
      rmSync(join(directory, image));
      return true;
    }),
  );
  return { success: true, deletedAnchors: deleted.length };
}
