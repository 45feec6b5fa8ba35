// Questions to the local engines' own servers.
import type { IncomingMessage } from 'node:http';
import { getReply } from '../../../common/get-reply';

export const OLLAMA_PORT = 11434;
export const COMFYUI_PORT = 8188;

/** Fails when nobody answers, and so does the reading of the answer when nothing has come for so long. */
export const askEngine = (port: number, path: string, silenceMs = 3000) =>
  getReply(new URL(path, `http://127.0.0.1:${port}`), { timeout: silenceMs, agent: false });

/** What the head of the answer shows; its body is left unread. */
export async function headShows(
  port: number,
  path: string,
  isRight: (reply: IncomingMessage) => boolean,
): Promise<boolean> {
  try {
    const reply = await askEngine(port, path);
    reply.on('error', () => {}).destroy();
    return isRight(reply);
  } catch {
    return false;
  }
}
