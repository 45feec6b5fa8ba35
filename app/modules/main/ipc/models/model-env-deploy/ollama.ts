// Request channels: the model runner's program and server, and the end of whatever install is running.
import { cancelInstall } from '../../../engines/cancel-install';
import type { ModelShared } from '../../../engines/model-shared';
import { installOllama, uninstallOllamaModel, uninstallOllamaProgram } from '../../../engines/ollama-program';
import { startOllamaServe } from '../../../engines/ollama-server';
import { shutdown } from '../../../processes/py_bridge';
import { answerInstall, cardOf, done, orFailure } from '../../answer-install';

export function register(shared: ModelShared): void {
  const { channels, writeLog, checkOllamaApiInternal } = shared;
  channels.handle('install-ollama', (event, cardId) =>
    answerInstall(event, tell => installOllama(shared, cardOf(cardId), tell)),
  );
  channels.handle('uninstall-ollama-program', event => answerInstall(event, uninstallOllamaProgram));
  channels.handle('uninstall-ollama', (_event, model) =>
    orFailure(() => uninstallOllamaModel(shared, String(model ?? ''))),
  );
  channels.handle('stop-py-bridge', event =>
    answerInstall(event, async tell => {
      writeLog('信息', '环境部署', '停止 Python 桥接进程...');
      tell('[停止] Python 桥接进程 (py-bridge.py)');
      await shutdown();
      tell('[DONE] Python 桥接进程已停止');
      return { success: true };
    }),
  );
  channels.handle('start-ollama-serve', event => answerInstall(event, () => startOllamaServe(shared)));
  channels.handle('check-ollama-api', async () => ({ running: await checkOllamaApiInternal() }));
  channels.handle('cancel-install', (_event, cardId) => done(() => cancelInstall(shared, cardOf(cardId))));
}
