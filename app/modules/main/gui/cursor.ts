// Where the pointer is, in physical pixels.
import { attempt } from '../../../common/attempt';
import { inputLibrary } from './input-library';
import { runAsCommand } from './powershell';
import { directly, type Point } from './system-calls';

const SCRIPT_MS = 2000;

/** The corner of the screen when nobody can tell. */
export function _getCursorPos(): Point {
  const direct = directly(system => system.cursor());
  if (direct) return direct;
  const [, x, y] =
    /^\s*(-?\d+),(-?\d+)\s*$/.exec(runAsCommand('read-cursor', { timeoutMs: SCRIPT_MS })) ?? [];
  if (x && y) return { x: Number(x), y: Number(y) };
  return attempt(() => inputLibrary().getMousePos(), { x: 0, y: 0 });
}
