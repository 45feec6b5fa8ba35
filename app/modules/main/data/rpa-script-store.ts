// The files of the recording folder: the scripts in it and one level of folders below, each with its anchor images. The
// only way from a script's name to a file.
import { isUtf8 } from 'node:buffer';
import { copyFileSync, existsSync, linkSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ListedScript } from '../../../channels/recorder';
import type { Answer, Failure } from '../../../channels/replies';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { cleanName, type RecordedScript } from '../../../common/recorded-script';
import { readJson, writeRecord } from '../files/json-file';
import { finishReplacing } from '../files/replace-file';
import { wayInside } from '../files/way-inside';
import { getScriptsDir } from './rpa-paths';

export { cleanName as sanitizeFolder, cleanName as sanitizeName };

const withoutEnding = (name: string) => name.replace(/\.json$/i, '');

/** The name inside the folder stays as it is: older files have dots and blanks in theirs. */
export function splitRel(rel: unknown): { folder: string; base: string } {
  const path = withoutEnding(String(rel ?? '').replaceAll('\\', '/'));
  const end = path.lastIndexOf('/');
  return { folder: cleanName(path.slice(0, Math.max(end, 0))), base: path.slice(end + 1) };
}

export const joinRel = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

/** A script and its images are saved together, and a program that was killed then goes on here. */
export const SAVING = '.saving';
const wholeFolders = new Set<string>();

export function resolveDir(folder: unknown): string {
  const directory = join(getScriptsDir(), cleanName(folder));
  if (!wholeFolders.has(directory)) {
    wholeFolders.add(directory);
    const journals = attempt(() => readdirSync(directory), []).filter(name => name.endsWith(SAVING));
    for (const journal of journals) attempt(() => finishReplacing(join(directory, journal)));
  }
  return directory;
}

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

/** One in another encoding would type garbage. */
export function readScriptFile(path: string): unknown {
  if (!isUtf8(readFileSync(path))) {
    throw new Error('它不是 UTF-8 编码，中文会变成乱码。用记事本把它另存为 UTF-8，再试一次');
  }
  return readJson(path);
}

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

export function listScriptsTree(): Answer<{ scripts: ListedScript[] }> {
  try {
    const root = getScriptsDir();
    if (!existsSync(root)) return { success: true, scripts: [] };
    return { success: true, scripts: ['', ...foldersIn(root)].flatMap(scriptsIn) };
  } catch (error) {
    return failure(messageOf(error));
  }
}

export function listFolders(): Answer<{ folders: string[] }> {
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

/** Only images that could not be copied keep their references. */
function renameReferences(steps: unknown, from: string, to: string, kept: ReadonlySet<string>): void {
  if (!Array.isArray(steps)) return;
  for (const holder of steps.flatMap(step => [step?.anchor, step?.waitAct])) {
    const image: unknown = holder?.imageFile;
    if (typeof image === 'string' && image.startsWith(`${from}.anchor`) && !kept.has(image))
      holder.imageFile = to + image.slice(from.length);
  }
}

/** Not every drive knows second names, and a copy takes room. */
function giveSecondName(file: string, name: string): void {
  try {
    linkSync(file, name);
  } catch {
    copyFileSync(file, name);
  }
}

/** A script never changes its folder. One that can't be written under its new name keeps the old one. */
export function renameScript(
  oldRel: unknown,
  newBase: unknown,
): Answer<{ newName: string; renamedAnchors: number }> {
  const { folder, base } = splitRel(oldRel);
  const name = cleanName(withoutEnding(String(newBase ?? '')));
  if (!base || !name) return failure('参数缺失或新名称不合法');
  const directory = resolveDir(folder);
  const from = join(directory, `${base}.json`);
  const to = join(directory, `${name}.json`);
  if (!existsSync(directory)) return failure('脚本目录不存在');
  if (!existsSync(from)) return failure('原脚本不存在');
  if (name !== base && existsSync(to)) return failure('已存在同名脚本');

  const script = attempt(() => readScriptFile(from));
  if (!isRecord(script)) return failure('脚本解析失败：文件内容不是脚本');
  const newName = joinRel(folder, name);
  const images = imagesOf(directory, base);
  if (name === base) {
    writeRecord(from, { ...script, name });
    return { success: true, newName: `${newName}.json`, renamedAnchors: images.length };
  }

  // At every moment one of the two is there with all its images.
  const imageOf = (owner: string, image: string) => join(directory, owner + image.slice(base.length));
  const copied = images.filter(image =>
    attempt(() => {
      giveSecondName(join(directory, image), imageOf(name, image));
      return true;
    }),
  );
  const kept = images.filter(image => !copied.includes(image)).map(image => joinRel(folder, image));
  renameReferences(script['steps'], joinRel(folder, base), newName, new Set(kept));
  const removeImages = (owner: string) => {
    for (const image of copied) attempt(() => rmSync(imageOf(owner, image)));
  };
  try {
    writeRecord(to, { ...script, name });
    rmSync(from);
  } catch (error) {
    rmSync(to, { force: true });
    removeImages(name);
    throw error;
  }
  removeImages(base);
  return { success: true, newName: `${newName}.json`, renamedAnchors: copied.length };
}

export function deleteScript(rel: unknown): Answer<{ deletedAnchors: number }> {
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
