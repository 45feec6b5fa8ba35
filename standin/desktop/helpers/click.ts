// `rpa_click.ps1` for the simulated desktop.
import { click, drag } from '../input';
import type { MouseButton } from '../state';

/**
 * Turns its arguments into one click, move or drag on the shared desktop. Coordinates that aren't
 * finite numbers change nothing there and set exit code 1.
 */
const [x = '', y = '', button = '', ...to] = process.argv.slice(2);
const place: [number, number] = [Number(x), Number(y)];
// `10 20 dragright 30 40` drags with the right button from 10,20 to 30,40.
if (!place.every(Number.isFinite)) process.exitCode = 1;
else if (!button.startsWith('drag')) click(...place, button as MouseButton | 'move');
else drag(place, to.map(Number) as [number, number], button === 'dragright' ? 'right' : 'left');
