// Small things that every part of the replay uses.
import { logStep } from '../gui/debug-log';

/** A line in the diary of everything that happens on the desktop. */
export const _replayDebugLog = (line: string): void => logStep(`[REPLAY] ${line}`);

/** Scripts are written by people, too: a number may be missing or a text. */
export const isNumber = (value: unknown): value is number => Number.isFinite(value);
export const isPositive = (value: unknown): value is number => isNumber(value) && value > 0;

/** A score as the diary holds it. */
export const short = (score: number, digits = 3) => score.toFixed(digits);
