// Reads what the test runner has printed: under wine its exit status may never come.

/** "1 failed | 755 passed | 49 skipped (805)" -> "755 passed, 1 failed, 49 skipped" */
export function countsIn(report) {
  const [, line] = /^ +Tests +(.*)$/m.exec(report) ?? [];
  if (!line) return undefined;
  const count = kind => new RegExp(`(\\d+) ${kind}`).exec(line)?.[1] ?? 0;
  return ['passed', 'failed', 'skipped'].map(kind => `${count(kind)} ${kind}`).join(', ');
}

/** Its last line is there. */
export const isWhole = report => /^ +Duration +\d.*$/m.test(report);

/** Of a test, of a whole file, or of something outside of the tests. */
export const tellsOfFailure = report => /^ +(?:(?:Test Files|Tests) .*\bfailed\b|Errors )/m.test(report);
