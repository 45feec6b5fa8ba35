// The reply of channels that never reject.
import type { DataReply } from '../../../channels/replies';
import { messageOf } from '../../../common/error-text';

export async function answerData<Data>(work: () => Data | Promise<Data>): Promise<DataReply<Data>> {
  try {
    return { ok: true, data: await work() };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
