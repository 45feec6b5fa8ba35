// A temporary folder for the workflow engine: its libraries fail without one that can be written.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../common/error-text';
import { isFolder } from '../files/file-kind';
import type { Trace } from './start-trace';

const systemTemp = () => join(process.env['SystemRoot'] || 'C:\\Windows', 'Temp');

const reasonOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? messageOf(error);

/** Fails where nothing can be written. */
function tryToWrite(folder: string, name: string): void {
  const file = join(folder, `${name}_${process.pid}`);
  writeFileSync(file, 'x');
  rmSync(file);
}

function probe(dir: string) {
  try {
    tryToWrite(dir, '.vqr_tmpprobe');
    return { dir, isDir: isFolder(dir), writable: true };
  } catch (error) {
    return { dir, isDir: isFolder(dir), writable: false, err: reasonOf(error) };
  }
}

function makeFolder(folder: string): string {
  mkdirSync(folder, { recursive: true });
  tryToWrite(folder, '.probe');
  return folder;
}

/** Notes what the machine has, then answers the variables that name a folder of the engine's own. */
export function prepareTemp(env: NodeJS.ProcessEnv, { note }: Trace): NodeJS.ProcessEnv {
  const { TEMP, TMP } = env;
  const candidates = [
    TEMP,
    TMP,
    process.env['TEMP'],
    process.env['TMP'],
    systemTemp(),
    'C:\\temp',
    'C:\\tmp',
  ];
  const folders = [...new Set(candidates.filter(folder => folder) as string[])];
  note('父进程 Temp 目录实测', { envTEMP: TEMP, envTMP: TMP, probe: folders.map(probe) });

  let firstErr: string;
  try {
    const folder = makeFolder(join(systemTemp(), 'vqr-comfy-tmp'));
    note('已为 ComfyUI 指定专用 TEMP（父进程验证可写）', { TEMP: folder });
    return { TEMP: folder, TMP: folder };
  } catch (error) {
    firstErr = reasonOf(error);
  }
  try {
    const folder = makeFolder(join(process.cwd(), '.vqr', 'tmp'));
    note('专用 TEMP 失败，改用仓库 .vqr/tmp（已验证可写）', { TEMP: folder, firstErr });
    return { TEMP: folder, TMP: folder };
  } catch (error) {
    note('⚠️ 两处 Temp 兜底都失败，保持原 env', { err1: firstErr, err2: reasonOf(error) });
    return {};
  }
}
