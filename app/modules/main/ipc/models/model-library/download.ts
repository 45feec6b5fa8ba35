// Request channels: model downloads that run or broke off.
import { findBrokenDownloads, forgetBrokenModel } from '../../../engines/gguf-records';
import type { ModelShared } from '../../../engines/model-shared';
import { done, textOf } from '../../answer-install';

export function register({ channels, _modelDownloads }: ModelShared): void {
  channels.handle('scan-pending-downloads', findBrokenDownloads);
  channels.handle('cancel-model-download', (_event, name) =>
    done(() => {
      const model = textOf(name);
      const download = _modelDownloads.get(model);
      if (!download) return forgetBrokenModel(model);
      download.canceled = true;
      download.req?.destroy();
    }),
  );
}
