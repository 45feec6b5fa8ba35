// The files of the conversation at hand: the page lists what was made in it, adds what users drop into the chat, and
// deletes what they no longer want.
import { lstatSync, realpathSync, statSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, parse, resolve } from 'node:path';
import type { MediaFile, MediaKind } from '../../../channels/media';
import { attempt } from '../../../common/attempt';
import { sortInPieces } from '../../../common/sort-in-pieces';
import { takeTurn } from '../../../common/take-turn';
import {
  getClueDir,
  getImportDir,
  getInstallDir,
  getMediaOutDir,
  getSandboxRoot,
  getVideoOutDir,
} from '../data/rpa-paths';
import { copyOverFile } from '../files/copy-file';
import { fileSize, isFolder } from '../files/file-kind';
import { withFreePath } from '../files/free-path';
import { removeWhenFree } from '../files/remove-tree';
import { haveSameContent } from '../files/same-content';
import { wayInside } from '../files/way-inside';
import { maskName } from './media-name';

const EXTENSIONS: Record<MediaKind, string> = {
  image: 'png jpg jpeg webp gif bmp svg',
  video: 'mp4 webm mov avi mkv m4v',
  audio: 'mp3 wav ogg m4a flac aac opus',
};
const KINDS = new Map<string, MediaKind>(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map(extension => [`.${extension}`, kind as MediaKind]),
  ),
);

/** What the program keeps beside the media for itself. */
const OWN_FOLDER = /^_vqr|^_preview$/;
const DEEPEST = 5;
const AT_A_TIME = 256;

/** The newest first. The outputs of a conversation without a sandbox lie in several folders. */
export async function listMedia(): Promise<MediaFile[]> {
  const files: MediaFile[] = [];
  const seen = new Set<string>();

  async function walk(dir: string, depth: number): Promise<void> {
    const names = await readdir(dir).catch(() => []);
    for (let next = 0; next < names.length; next += AT_A_TIME) {
      const paths = names.slice(next, next + AT_A_TIME).map(name => join(dir, name));
      const found = await Promise.all(paths.map(path => stat(path).catch(() => undefined)));
      for (const [index, path] of paths.entries()) {
        const status = found[index];
        const name = basename(path);
        if (status?.isDirectory()) {
          if (depth < DEEPEST && !OWN_FOLDER.test(name)) await walk(path, depth + 1);
          continue;
        }
        const ext = extname(name);
        const category = KINDS.get(ext.toLowerCase());
        if (!status?.isFile() || !category || seen.has(path)) continue;
        seen.add(path);
        files.push({ name, path, size: status.size, mtime: status.mtimeMs, ext, category, dir });
      }
    }
  }

  const roots = [getSandboxRoot(), getImportDir(), getMediaOutDir(), getVideoOutDir()];
  for (const root of new Set(roots)) if (root) await walk(root, 0);
  return sortInPieces(files, (a, b) => b.mtime - a.mtime);
}

/** A file that was dropped before isn't copied again. */
export async function importFile(source: unknown) {
  if (typeof source !== 'string' || !source) throw new Error('源路径为空');
  const status = attempt(() => statSync(source));
  if (!status) throw new Error(`源文件不存在: ${source}`);
  if (!status.isFile()) throw new Error('仅支持复制文件（目录请打包成压缩包再拖入）');
  const { size } = status;
  const folder = getImportDir();
  const target = join(folder, maskName(basename(source)) || `file_${Date.now()}`);
  return takeTurn(target, async () => {
    // One that was changed meanwhile may have kept its size.
    if (fileSize(target) === size && (await haveSameContent(source, target))) {
      return { localPath: target, size, reused: true };
    }
    const { name, ext } = parse(target);
    const pathFor = (number: number) => (number ? join(folder, `${name}_${number}${ext}`) : target);
    return withFreePath(pathFor, async localPath => {
      await copyOverFile(source, localPath);
      return { localPath, size, reused: false };
    });
  });
}

/** Only where the program keeps what belongs to conversations. A link goes itself, never what it leads to. */
export async function deleteFile(file: unknown): Promise<string> {
  if (typeof file !== 'string' || !file) throw new Error('路径为空');
  const path = resolve(file);
  const roots = [
    getInstallDir(),
    getSandboxRoot(),
    getVideoOutDir(),
    getMediaOutDir(),
    getImportDir(),
    getClueDir(),
  ].filter(Boolean);
  const refuseUnless = (isAllowed: (root: string) => boolean) => {
    if (!roots.some(isAllowed)) throw new Error('路径不在合法沙盒/线索目录内，拒绝删除（保护系统文件）');
  };
  refuseUnless(root => wayInside(resolve(root), path) !== undefined);
  if (!attempt(() => lstatSync(path))) throw new Error('文件不存在');
  if (isFolder(path)) throw new Error('是目录不是文件（删除目录请用专门接口）');
  // A folder on the way may be a link to somewhere else.
  const folder = realpathSync(dirname(path));
  refuseUnless(root => attempt(() => wayInside(realpathSync(root), folder)) !== undefined);
  await removeWhenFree(path, false);
  return path;
}
