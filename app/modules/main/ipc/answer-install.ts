// How a channel answers a page that asks for an install: with lines of progress, then a reply, never with an error.
import type { IpcMainInvokeEvent } from 'electron';
import type { Failure } from '../../../channels/replies';
import { messageOf } from '../../../common/error-text';
import { type Tell, tellPage } from '../environment/install-progress';

export async function answerInstall<Reply>(
  event: IpcMainInvokeEvent,
  install: (tell: Tell) => Promise<Reply>,
): Promise<Reply | Failure> {
  try {
    return await install(tellPage(event));
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/** Cards are told apart by the text that the page gives them. */
export const cardOf = (cardId: unknown) => String(cardId ?? '');
