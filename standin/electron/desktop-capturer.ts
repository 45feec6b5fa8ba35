// Pictures of the simulated desktop's screens.
import type { DesktopCapturer, DesktopCapturerSource, Size } from 'electron';
import { type Desktop, type Monitor, readDesktop } from '../desktop/state';
import { pictureOf } from './native-image';

const DEFAULT_SIZE = { width: 150, height: 150 };

/**
 * The picture keeps its shape within the asked size: a monitor of 1920 by 1080 asked for at 150 by
 * 150 comes out 150 wide and about 84 high.
 */
async function takePicture(desktop: Desktop, { bounds }: Monitor, { width, height }: Size) {
  // Only then: what draws it takes longer to load than all the rest of the stand-in.
  const { drawDesktop } = await import('../desktop/picture.js');
  return pictureOf(drawDesktop(desktop, bounds).resize(width, height, { fit: 'inside' }));
}

export const desktopCapturer: Pick<DesktopCapturer, 'getSources'> = {
  async getSources({ thumbnailSize = DEFAULT_SIZE }) {
    const desktop = readDesktop();
    const { areNameless, areReversed } = desktop.screenSources ?? {};
    const describe = async (monitor: Monitor, index: number) =>
      ({
        id: `screen:${index}:0`,
        name: desktop.monitors.length > 1 ? `Screen ${index + 1}` : 'Entire Screen',
        display_id: areNameless ? '' : String(monitor.id),
        thumbnail: await takePicture(desktop, monitor, thumbnailSize),
      }) as DesktopCapturerSource;
    // Turned round before numbering: with monitors 1 and 2 the first source is then 'screen:0:0',
    // named 'Screen 1', but shows monitor 2. So neither id nor name tells which monitor it is.
    const monitors = areReversed ? desktop.monitors.toReversed() : desktop.monitors;
    return Promise.all(monitors.map(describe));
  },
};
