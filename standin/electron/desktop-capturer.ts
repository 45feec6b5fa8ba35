// Pictures of the simulated desktop's screens.
import type { DesktopCapturer, DesktopCapturerSource, NativeImage, Size } from 'electron';
import { drawDesktop } from '../desktop/picture';
import { type Desktop, type Monitor, readDesktop } from '../desktop/state';
import { Picture } from './native-image';

const DEFAULT_SIZE = { width: 150, height: 150 };

async function takePicture(desktop: Desktop, { bounds }: Monitor, { width, height }: Size) {
  const { data, info } = await drawDesktop(desktop, bounds)
    .resize(width, height, { fit: 'inside' })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return new Picture(data, info) as Partial<NativeImage> as NativeImage;
}

export const desktopCapturer: Pick<DesktopCapturer, 'getSources'> = {
  async getSources({ thumbnailSize = DEFAULT_SIZE }) {
    const desktop = readDesktop();
    const describe = async (monitor: Monitor, index: number) =>
      ({
        id: `screen:${index}:0`,
        name: desktop.monitors.length > 1 ? `Screen ${index + 1}` : 'Entire screen',
        display_id: String(monitor.id),
        thumbnail: await takePicture(desktop, monitor, thumbnailSize),
      }) as DesktopCapturerSource;
    return Promise.all(desktop.monitors.map(describe));
  },
};
