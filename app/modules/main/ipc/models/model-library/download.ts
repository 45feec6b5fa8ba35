// Request channels: model downloads that run or broke off.
import { findBrokenDownloads, forgetBrokenModel } from '../../../engines/gguf-records';
import { cancelDownloads } from '../../../engines/listed-work';
import type { ModelShared } from '../../../engines/model-shared';
import { done, textOf } from '../../answer-install';

export function register({ channels, _modelDownloads }: ModelShared): void {
  channels.handle('scan-pending-downloads', findBrokenDownloads);
  channels.handle('cancel-model-download', (_event, name) =>
    done(() => {
      const model = textOf(name);
      if (!cancelDownloads(_modelDownloads, model)) forgetBrokenModel(model);
    }),
  );
}
