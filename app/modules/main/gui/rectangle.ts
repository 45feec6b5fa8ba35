// A place on the desktop, in physical pixels unless its user says otherwise.

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const rounded = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});
