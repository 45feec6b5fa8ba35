// Request channels: the model runner's program, and the end of whatever install is running.
import { messageOf } from '../../../../../common/error-text';
import { cancelInstall } from '../../../engines/cancel-install';
import type { ModelShared } from '../../../engines/model-shared';
import { cardOf } from '../../answer-install';

export function register(shared: ModelShared): void {
  shared.channels.handle('cancel-install', async (_event, cardId) => {
    try {
      await cancelInstall(shared, cardOf(cardId));
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });
}
