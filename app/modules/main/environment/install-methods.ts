// How a downloaded runtime gets into the deps folder, or into the system.
import { readdirSync } from 'node:fs';
import { chmod, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../common/error-text';
import { isFile, isFolder } from '../files/file-kind';
import { renameWhenFree } from '../files/rename';
import { replaceFile } from '../files/replace-file';
import { psLiteral } from '../processes/pwsh-resolver';
import { runChild } from '../processes/run-child';
import { unpack } from './archive';
import { placeFolder } from './place-folder';
import { removeUnfinished } from './unfinished';

export { isWholeArchive } from './archive';
export { isSignedBy } from './signature';

const ANSWER_MS = 20_000;
const INSTALLER_MS = 900_000;

export interface PortableProgram {
  name: string;
  /** Its folder below the deps folder. */
  target: string;
  /** The archive's top folder; without a name, its only one or none. */
  top?: string;
  /** The folder in there that becomes the target; without a name, all of it. */
  inner?: string;
  program: readonly string[];
  /** Makes the program tell its version; without one it is not tried. */
  versionSwitch?: string;
  /** What an earlier install left in the target goes. */
  replaces?: boolean;
}

/** Many archives hold one folder with everything in it. */
function onlyFolderIn(folder: string): string {
  const [name, ...others] = readdirSync(folder);
  const inner = join(folder, name ?? '');
  return others.length === 0 && isFolder(inner) ? inner : folder;
}

/**
 * Unpacks aside and tries the program there: what is in place counts as installed from then on. Answers why it could
 * not be installed; nothing when it is.
 */
export async function installPortable(
  archive: string,
  depsDir: string,
  portable: PortableProgram,
): Promise<string> {
  const { target, top, inner = '', program } = portable;
  const aside = join(depsDir, `_${target}_tmp-${process.pid}`);
  try {
    await removeUnfinished(depsDir, target);
    const problem = await unpack(archive, aside);
    if (problem) return problem;
    const source = join(top ? join(aside, top) : onlyFolderIn(aside), inner);
    const file = join(source, ...program);
    if (!isFile(file)) return `解压成功但未见 ${[target, ...program].join('/')}（布局异常）`;
    const failure = portable.versionSwitch && (await failureOfRun(file, portable.versionSwitch));
    if (failure) return `便携 ${portable.name} 落地但跑不起来(${failure})`;
    const place = join(depsDir, target);
    // As a whole or not at all: what is left of one that is in use would still count as installed.
    if (portable.replaces && isFolder(place)) await renameWhenFree(place, `${aside}-old`);
    await placeFolder(source, place, program);
    return '';
  } catch (error) {
    return messageOf(error, '平移失败');
  } finally {
    await removeUnfinished(depsDir, target);
  }
}

async function failureOfRun(program: string, versionSwitch: string): Promise<string> {
  const { code, stderr } = await runChild(program, [versionSwitch], { timeoutMs: ANSWER_MS });
  return code === 0 ? '' : `退出码 ${code} ${stderr.trim().slice(0, 120)}`.trim();
}

/** A download that is the program itself. */
export async function isRunnable(file: string): Promise<boolean> {
  // Where files have such a mark, only marked ones run.
  await chmod(file, 0o755);
  return (await runChild(file, [], { timeoutMs: ANSWER_MS })).code === 0;
}

export async function installSevenZip(file: string, depsDir: string): Promise<boolean> {
  try {
    await mkdir(join(depsDir, '7z'), { recursive: true });
    await replaceFile(join(depsDir, '7z', '7zr.exe'), await readFile(file), { mode: 0o755 });
    return true;
  } catch {
    return false;
  }
}

const runPowerShell = async (script: string, timeoutMs: number) =>
  (await runChild('powershell', ['-NoProfile', '-Command', script], { timeoutMs, maxBytes: 0 })).code === 0;

/** Windows asks the user for consent; a refusal is a failure. */
export const runElevated = (installer: string) =>
  runPowerShell(
    `Start-Process -FilePath ${psLiteral(installer)} -ArgumentList '/quiet','/norestart' -Verb RunAs -Wait`,
    INSTALLER_MS,
  );
