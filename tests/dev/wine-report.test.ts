import { expect, it } from 'vitest';
// @ts-expect-error It has no types.
import { isWhole, tellsOfFailure } from '../../dev/wine/report.mjs';

const report = (...lines: string[]) =>
  ['·····x', '', ...lines, '   Start at  01:02:03', '   Duration  1.25s (tests 1.1s)', ''].join('\n');

it.each([
  ['all passed', ['      Tests  3 passed | 2 skipped (5)'], false],
  ['a test failed', [' Test Files  1 failed (1)', '      Tests  1 failed | 3 passed (4)'], true],
  ['a file could not be loaded', [' Test Files  1 failed | 1 passed (2)', '      Tests  3 passed (3)'], true],
  ['an error outside of the tests', ['      Tests  3 passed (3)', '     Errors  1 error'], true],
])('the report of a run under wine: %s', (_what, lines, isFailure) => {
  const text = report(...lines);
  expect([isWhole(text), tellsOfFailure(text)]).toEqual([true, isFailure]);
  expect(isWhole(text.slice(0, text.indexOf('   Start at')))).toBe(false);
});
