// How far a large download is, in words for the page.

const KILOBYTE = 1024;
const MEGABYTE = KILOBYTE * 1024;

export const inMegabytes = (bytes: number, digits = 0) => (bytes / MEGABYTE).toFixed(digits);

/** With the blanks that set it off; empty while the speed isn't known. */
export function speedText(bytesPerSecond: number): string {
  if (!bytesPerSecond) return '';
  return bytesPerSecond > MEGABYTE
    ? `  ${inMegabytes(bytesPerSecond, 1)} MB/s`
    : `  ${Math.round(bytesPerSecond / KILOBYTE)} KB/s`;
}
