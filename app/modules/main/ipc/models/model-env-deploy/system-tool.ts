// Request channels: base tools, and the program's own packages.
import type { ModelShared } from '../../../engines/model-shared';
import { installSystemTool, uninstallDeps, uninstallSystemTool } from '../../../engines/system-tools';
import { answerInstall, cardOf, textOf } from '../../answer-install';

export function register(shared: ModelShared): void {
  const { channels } = shared;
  channels.handle('uninstall-deps', (event, type) => answerInstall(event, tell => uninstallDeps(type, tell)));
  channels.handle('install-system-tool', (event, cardId, tool) =>
    answerInstall(event, tell => installSystemTool(shared, cardOf(cardId), textOf(tool), tell)),
  );
  channels.handle('uninstall-system-tool', (event, tool) =>
    answerInstall(event, tell => uninstallSystemTool(textOf(tool), tell)),
  );
}
