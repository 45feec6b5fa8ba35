// Questions to the local engines' own servers.
import { type ClientRequest, get, type IncomingMessage } from 'node:http';

export const OLLAMA_PORT = 11434;
export const COMFYUI_PORT = 8188;

/** Fails when nobody answers, and so does the reading of the answer when nothing has come for so long. */
export const askEngine = (port: number, path: string, silenceMs = 3000) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    const request = get({ host: '127.0.0.1', port, path, timeout: silenceMs, agent: false });
    let source: ClientRequest | IncomingMessage = request;
    request.on('timeout', () => source.destroy(new Error('timeout')));
    request.on('error', reject);
    request.on('response', reply => {
      source = reply;
      resolve(reply);
    });
  });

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
