// The lines by which an install tells the page that asked for it how it stands. One that begins with a carriage return
// replaces the page's last line; a tag in brackets marks what the installer itself says, and "[DONE]", "[ERROR]" or
// "[取消]" how it ended. The result is the reply to the request, never a line.
import type { WebContents } from 'electron';
import { pushIfThere } from '../../../channels';
import { createOutputDecoder } from '../files/decode-out';

export type Tell = (line: string) => void;

/** A page that has gone misses the rest; the install goes on. */
export const tellPage =
  ({ sender }: { sender: WebContents }): Tell =>
  line =>
    pushIfThere(sender, 'install-progress', line);

/** Passes one output stream of a program on, line by line. What a program draws over itself is drawn over on the page. */
export function createLineRelay(tell: Tell) {
  const decoder = createOutputDecoder();
  let open = '';
  const pass = (text: string) => {
    for (const raw of text.split(/\r?\n/)) {
      const line = raw.trim();
      const redrawsAt = raw.indexOf('\r');
      if (line) tell(redrawsAt !== -1 && redrawsAt < line.length ? `\r${line}` : line);
    }
  };
  return {
    write(piece: Buffer): void {
      open += decoder.write(piece);
      const whole = open.lastIndexOf('\n') + 1;
      pass(open.slice(0, whole));
      open = open.slice(whole);
    },
    /** The last line may have no end. */
    end(): void {
      pass(open + decoder.end());
      open = '';
    },
  };
}

/** The same for both streams of a program. */
export function relayLines(tell: Tell) {
  const relays = { stdout: createLineRelay(tell), stderr: createLineRelay(tell) };
  return {
    onData: (piece: Buffer, stream: keyof typeof relays) => relays[stream].write(piece),
    end(): void {
      relays.stdout.end();
      relays.stderr.end();
    },
  };
}

/** Passes on what a program prints piece by piece, as it comes. Nothing but white space is left out. */
export function relayPieces(tell: (text: string, stream: 'stdout' | 'stderr') => void) {
  const decoders = { stdout: createOutputDecoder(), stderr: createOutputDecoder() };
  return (piece: Buffer, stream: keyof typeof decoders) => {
    const text = decoders[stream].write(piece).trim();
    if (text) tell(text, stream);
  };
}
