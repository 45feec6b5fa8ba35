// What a render command of the HyperFrames program names: the composition's folder and the video.
import { resolve } from 'node:path';

const QUOTED = `(?:"([^"]*)"|'([^']*)')`;
const RENDER = String.raw`\bhyperframes\s+render\s+${QUOTED}`;
const FOLDER = new RegExp(RENDER, 'i');
const FOLDER_AND_VIDEO = new RegExp(String.raw`${RENDER}\s+-o\s+${QUOTED}`, 'i');

const absolute = (path: string | undefined, cwd: string) => (path?.trim() ? resolve(cwd, path.trim()) : '');

/** Empty when the command renders nothing, or a folder that is not in quotes. */
export function renderFolder(command: string, cwd = process.cwd()): string {
  const [, double, single] = FOLDER.exec(command) ?? [];
  return absolute(double ?? single, cwd);
}

/** Empty unless the video is named, in quotes, right after the folder. */
export function _hfRenderOutput(command: string, cwd = process.cwd()): string {
  const [, , , double, single] = FOLDER_AND_VIDEO.exec(command) ?? [];
  return absolute(double ?? single, cwd);
}
