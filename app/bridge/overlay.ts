// `vqrOverlay`: the overlay ruler's own window.
import type { Members, MemberTable } from './relay';

export const overlayMembers = {
  getBounds: { request: 'overlay-get-bounds' },
  getScreenInfo: { request: 'overlay-get-screen-info' },
  setIgnoreMouse: { oneWay: 'overlay-set-ignore-mouse', args: 1 },
  setPosition: { oneWay: 'overlay-set-position', args: (x, y) => [{ x, y }] },
  setBounds: { oneWay: 'overlay-set-bounds', args: (x, y, width, height) => [{ x, y, width, height }] },
  onBoundsChanged: { subscribe: 'overlay-bounds-changed' },
} satisfies MemberTable;

export type VqrOverlay = Members<typeof overlayMembers>;
