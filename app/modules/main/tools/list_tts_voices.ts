// The tool that tells which voices there are.
import { listClonedVoices, SYSTEM_VOICES } from '../media/voices';
import { defineTool } from './tool-sdk';

export default defineTool({
  name: 'list_tts_voices',
  description: `列出所有可用音色：在线语音服务的系统音色，以及用户自己克隆的音色。选音色名之前必须先调它，绝不要编造音色 ID。

【何时用】配音或用克隆音色说话之前，先查有哪些音色名。

【不要用】它只列清单，不产出音频。

【返回】{ system: [{id,label}], cloned: [{name}] }`,
  risk: 'safe',
  timeoutMs: 30_000,
  concurrencySafe: true,
  parameters: { type: 'object', properties: {}, additionalProperties: false },
  run: async () => ({ success: true, system: SYSTEM_VOICES, cloned: await listClonedVoices() }),
});
