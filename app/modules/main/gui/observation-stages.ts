// The stages of one observation of the screen: each may fail or take too long without spoiling the others.
import { messageOf } from '../../../common/error-text';

export type Stage = 'uia' | 'screenshot' | 'measure' | 'ocr' | 'fuse';

const LIMITS_MS: Record<Stage, number> = {
  uia: 8000,
  screenshot: 8000,
  measure: 6000,
  ocr: 10_000,
  fuse: 6000,
};

const LATE = Symbol();

export function observationStages() {
  const start = Date.now();
  const timings_ms = { uia: 0, screenshot: 0, measure: 0, ocr: 0, fuse: 0, total: 0 };
  /** In the order in which they arose. */
  const problems: string[] = [];

  /** What the stage answers, or nothing. After its time is up it goes on, but nobody listens any more. */
  async function run<Value>(stage: Stage, work: () => Promise<Value> | Value): Promise<Value | undefined> {
    const begin = Date.now();
    const limitMs = LIMITS_MS[stage];
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<typeof LATE>(resolve => {
      timer = setTimeout(resolve, limitMs, LATE);
    });
    try {
      const value = await Promise.race([(async () => work())(), late]);
      if (value !== LATE) return value as Value;
      problems.push(`${stage}:timeout(${limitMs}ms)`);
    } catch (error) {
      problems.push(`${stage}:${messageOf(error).slice(0, 60)}`);
    } finally {
      clearTimeout(timer);
      timings_ms[stage] = Date.now() - begin;
    }
    return undefined;
  }

  const timings = () => ({ ...timings_ms, total: Date.now() - start });
  return { run, problems, timings };
}
