// Electron takes whole numbers for a window's place and for a part of a picture, and refuses others. Minus zero counts
// as one of the others.

export const isInteger = (value: unknown): value is number =>
  Number.isInteger(value) && !Object.is(value, -0);

export function checkIntegers(...values: unknown[]): void {
  const wrong = values.findIndex(value => !isInteger(value));
  if (wrong >= 0)
    throw new TypeError(`Error processing argument at index 0, conversion failure from ${values[wrong]}`);
}
