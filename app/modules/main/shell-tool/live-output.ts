// Shows a person what a command prints while it runs, at a pace that a page can bear. The result holds the whole.
import { createOutputDecoder } from '../files/decode-out';
import { asShown } from './unattended';

const PACE_MS = 500;
/** Of a flood only the beginning of each interval is shown. */
const SHOWN_BYTES = 16 * 1024;

type Stream = 'stdout' | 'stderr';

export function createLiveOutput(show: (chunk: string) => void) {
  const decoders = { stdout: createOutputDecoder(), stderr: createOutputDecoder() };
  let pieces: { stream: Stream; piece: Buffer }[] = [];
  let size = 0;

  const flush = () => {
    const chunk = pieces.map(({ stream, piece }) => decoders[stream].write(piece)).join('');
    pieces = [];
    size = 0;
    if (chunk) show(asShown(chunk));
  };
  const timer = setInterval(flush, PACE_MS);
  return {
    add(piece: Buffer, stream: Stream) {
      if (size >= SHOWN_BYTES) return;
      pieces.push({ stream, piece });
      size += piece.length;
    },
    /** The last of it comes with the result; a cancelled command has none. */
    end(isCancelled = false) {
      clearInterval(timer);
      if (isCancelled) flush();
    },
  };
}
