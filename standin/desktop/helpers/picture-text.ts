// Pictures of the simulated desktop as text.
import { drawDesktop } from '../picture';
import { type Rect, readDesktop } from '../state';

/** The base64 text of a PNG picture. */
export const takePicture = async (region: Rect): Promise<string> =>
  (await drawDesktop(readDesktop(), region).png().toBuffer()).toString('base64');
