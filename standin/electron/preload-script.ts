// Installs the preload script in front of a page and carries the messages between it and the main process.
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { InputEvent } from 'electron';
import type { CDPSession } from 'playwright-core';
import { announce, preventable } from './events';
import { ipcMain } from './ipc-main';
import type { PageContents } from './page-contents';
import { fromWire, toWire } from './wire';

/** What a page asks or tells, as its preload script sent it. */
export interface PageMessage {
  /** The page's address: the browser may report a navigation later than the new page speaks. */
  url: string;
  channel: string;
  args: unknown[];
}

type Message =
  | ({ kind: 'request'; request: number } & PageMessage)
  | ({ kind: 'message' } & PageMessage)
  | { kind: 'touched' }
  | { kind: 'input'; type: InputEvent['type'] }
  | { kind: 'shortcut'; key: string };

/** A page asks this address, on its own origin, for the answer to a synchronous message. */
export const SYNC_ADDRESS = '/.electron/sync';
/** Here it finds the media of the program's own schemes. */
export const MEDIA_ADDRESS = '/.electron/media';
/** Only preload scripts know it: a page's own scripts can send to the address, too. */
export const SYNC_KEY = randomUUID();
/** What a page passes for the path of a file begins with it. */
const FILE_MARK = `${randomUUID()}:`;
const WORLD = 'preload';

const readScript = (name: string) => readFileSync(join(__dirname, `${name}.page.js`), 'utf8');

/** The preload script finds what a script without a sandbox may use: `require` for Electron, and the environment. */
function composePreload(linkName: string, preload: string | undefined): string {
  const surroundings = { env: process.env, versions: process.versions, platform: process.platform };
  return `if (window === window.top) {
const linkName = ${JSON.stringify(linkName)};
const syncAddress = ${JSON.stringify(SYNC_ADDRESS)};
const syncKey = ${JSON.stringify(SYNC_KEY)};
const fileMark = ${JSON.stringify(FILE_MARK)};
const process = ${JSON.stringify(surroundings)};
${readScript('preload-world')}
((module, exports) => {
${preload ? readFileSync(preload, 'utf8') : ''}
})({ exports: {} }, {});
}`;
}

export const eventFrom = (sender: PageContents, url: string) =>
  preventable({
    sender,
    senderFrame: { url, parent: null },
    reply: (channel: string, ...args: unknown[]) => sender.send(channel, ...args),
  }) as never;

/** Answers a function that delivers to the preload script of the present page, if it has one. */
export async function installPreload(session: CDPSession, contents: PageContents, preload?: string) {
  const linkName = randomUUID();
  let world: number | undefined;

  async function deliver(message: string, contextId = world): Promise<void> {
    if (contextId === undefined) return;
    const expression = `deliver(${JSON.stringify(message)})`;
    // A page that has gone meanwhile needs no delivery.
    await session.send('Runtime.evaluate', { expression, contextId }).catch(() => {});
  }

  /** Empty for a file that a script has made. */
  async function findPath(argument: unknown, contextId: number): Promise<unknown> {
    if (typeof argument !== 'string' || !argument.startsWith(FILE_MARK)) return argument;
    const expression = `droppedFile(${argument.slice(FILE_MARK.length)})`;
    const { result } = await session.send('Runtime.evaluate', { expression, contextId });
    return (await session.send('DOM.getFileInfo', { objectId: result.objectId! })).path;
  }

  /** Only the page that asked gets the answer: the next one counts its requests anew. */
  async function answer({ request, url, channel, args }: PageMessage & { request: number }, asker: number) {
    try {
      const known = await Promise.all(args.map(argument => findPath(argument, asker)));
      const value = await ipcMain.request(channel, eventFrom(contents, url), ...known);
      await deliver(toWire({ request, value }), asker);
    } catch (error) {
      console.error(`Error occurred in handler for '${channel}':`, error);
      await deliver(toWire({ request, error: `Error invoking remote method '${channel}': ${error}` }), asker);
    }
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === WORLD && context.auxData?.['frameId'] === contents.navigation.mainFrame)
      world = context.id;
  });
  session.on('Runtime.executionContextsCleared', () => {
    world = undefined;
  });
  session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    const message = fromWire(payload) as Message;
    if (message.kind === 'request') void answer(message, executionContextId);
    else if (message.kind === 'touched') contents.emit('touched');
    else if (message.kind === 'input')
      announce(contents, 'input-event', preventable(), { type: message.type });
    else if (message.kind === 'shortcut') contents.emit('shortcut', message.key);
    else announce(ipcMain, message.channel, eventFrom(contents, message.url), ...message.args);
  });

  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'postToMain', executionContextName: WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `{
const linkName = ${JSON.stringify(linkName)};
const mediaAddress = ${JSON.stringify(MEDIA_ADDRESS)};
${readScript('page-world')}
}`,
    }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: composePreload(linkName, preload),
      worldName: WORLD,
    }),
  ]);
  return deliver;
}
