// Puts media into the sandbox of a conversation: what the cloud, the page and the workflow engine have made.
import { accessSync, constants, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { isRecord } from '../../../common/is-record';
import { getMediaOutDir } from '../data/rpa-paths';
import { getComfyUIBasedir } from '../data/vqr-root';
import { installLayout } from '../engines/comfyui-layout';
import type { createDownloader } from '../engines/download';
import { removeDownload } from '../environment/download-record';
import { copyOverFile } from '../files/copy-file';
import { isFile, isFolder } from '../files/file-kind';
import { withFreePath } from '../files/free-path';
import { removeWhenFree } from '../files/remove-tree';
import { renameWhenFree } from '../files/rename';
import { replaceFile } from '../files/replace-file';
import { wayInside } from '../files/way-inside';
import { localFileAddress } from '../own-windows/local-media';
import { decodeDataUrl } from './data-url';
import { cleanName, numberName, withExtension } from './media-name';

/** Requests name the sandbox that they began in: the user may have gone on to another conversation. */
function _dirFromSandboxParam(sandbox: unknown): string {
  const folder = typeof sandbox === 'string' ? sandbox.trim() : '';
  const isWritable = () => {
    accessSync(folder, constants.W_OK);
    return true;
  };
  return folder && isFolder(folder) && attempt(isWritable) ? folder : getMediaOutDir();
}

/** The first of the names that leaves something when it is cleaned. */
const firstName = (names: unknown[], otherwise: string) =>
  names.map(name => cleanName(String(name ?? ''))).find(Boolean) ?? `${otherwise}_${Date.now()}`;

function namesIn(url: string): string[] {
  const parameter = /[?&]filename=([^&]*)/.exec(url)?.[1] ?? '';
  const [path = ''] = url.split('?');
  return [attempt(() => decodeURIComponent(parameter), parameter), path.slice(path.lastIndexOf('/') + 1)];
}

export async function saveRemoteMedia(
  download: ReturnType<typeof createDownloader>,
  url: unknown,
  hint: unknown,
  sandbox: unknown,
): Promise<string> {
  if (typeof url !== 'string' || !/^https?:\/\//.test(url)) throw new Error('非法 URL');
  const folder = _dirFromSandboxParam(sandbox);
  const name = withExtension(firstName([hint, ...namesIn(url)], 'media'), '.bin');
  return withFreePath(
    number => join(folder, numberName(name, number)),
    async path => {
      // Until it is whole, it has a name that no list of media takes for one.
      const part = `${path}.part`;
      // Another file of this name may have been broken off with the program.
      await removeDownload(part);
      try {
        const result = await download({ key: `media-${Date.now()}`, url, destPath: part, maxRetries: 1 });
        if (!result.success) throw new Error(result.error || '下载失败');
        await renameWhenFree(part, path);
        return path;
      } finally {
        await removeDownload(part);
      }
    },
  );
}

const withAddress = (localPath: string) => ({ localPath, url: localFileAddress(localPath) });

export async function saveDataUrl(dataUrl: unknown, sandbox: unknown) {
  const { bytes, extension } = decodeDataUrl(dataUrl);
  const folder = _dirFromSandboxParam(sandbox);
  return withFreePath(
    number => join(folder, `media_${Date.now()}${number ? `_${number}` : ''}.${extension}`),
    async path => {
      await replaceFile(path, bytes);
      return withAddress(path);
    },
  );
}

/** Links are followed: nothing from outside the engine's output folder is taken. */
function isOutput(file: string, folder: string): boolean {
  const way = attempt(() => wayInside(realpathSync(folder), realpathSync(file)));
  return way !== undefined && isFile(file);
}

export async function moveComfyOutput(request: unknown) {
  const { filename, subfolder, hintName, sandboxPath } = isRecord(request) ? request : {};
  if (typeof filename !== 'string' || !filename) throw new Error('缺少产物文件名');
  const { output } = installLayout(getComfyUIBasedir());
  const source = join(output, String(subfolder ?? ''), filename);
  if (!isOutput(source, output)) throw new Error(`ComfyUI 产物不存在: ${source}`);
  const folder = _dirFromSandboxParam(sandboxPath);
  const name = withExtension(firstName([hintName, basename(filename)], 'local'), '.png');
  return withFreePath(
    number => join(folder, numberName(name, number)),
    async target => {
      await moveFile(source, target);
      return withAddress(target);
    },
  );
}

/** Between drives a file can only be copied. */
async function moveFile(from: string, to: string): Promise<void> {
  try {
    await renameWhenFree(from, to).catch(async () => {
      await copyOverFile(from, to);
      await removeWhenFree(from, false);
    });
  } catch (error) {
    throw new Error(`产物移动失败: ${messageOf(error)}`);
  }
}
