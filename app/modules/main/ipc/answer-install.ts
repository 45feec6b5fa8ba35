// How channels answer pages, never with an error: with a reply that tells of a failure and, where a page waits long,
// with lines of progress before it.
import type { IpcMainInvokeEvent } from 'electron';
import type { Failure, SuccessReply } from '../../../channels/replies';
import { messageOf } from '../../../common/error-text';
import { type Tell, tellPage } from '../environment/install-progress';

export async function orFailure<Reply>(work: () => Reply | Promise<Reply>): Promise<Reply | Failure> {
  try {
    return await work();
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/** For work that answers what the reply holds beside its success. */
export const answerWith = <Content extends object>(work: () => Content | Promise<Content>) =>
  orFailure(async () => ({ success: true as const, ...(await work()) }));

/** For work of which nothing is to be told but that it is done. */
export const done = (work: () => unknown): Promise<SuccessReply> =>
  answerWith(async () => {
    await work();
    return {};
  });

export const answerInstall = <Reply>(
  event: IpcMainInvokeEvent,
  install: (tell: Tell) => Promise<Reply>,
): Promise<Reply | Failure> => orFailure(() => install(tellPage(event)));

/** Cards are told apart by the text that the page gives them. */
export const cardOf = (cardId: unknown) => String(cardId ?? '');

/** What a page gives as a name, a path or an address. */
export const textOf = (value: unknown) => String(value ?? '').trim();
