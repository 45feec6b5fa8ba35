// Request channels: what the machine offers the engines, and the record that the environment panel draws its cards from.
import type { DiskSpace, GraphicsCheck, SystemInfo, ToolCheck } from '../../../../../channels/environment';
import type { Failure, Refusal } from '../../../../../channels/replies';
import { messageOf } from '../../../../../common/error-text';
import { checkVram, startCpuSampler } from '../../../engines/hardware-checks';
import type { ModelShared } from '../../../engines/model-shared';
import { runFullEnvCheck } from '../../../environment/env-check';
import * as pyBridge from '../../../processes/py_bridge';

const { startAndSend } = pyBridge;

/** Pages read two forms of a failure. */
const notOk = (error: unknown): Refusal => ({ ok: false, error: messageOf(error) });
const noSuccess = (error: unknown): Failure => ({ success: false, error: messageOf(error) });

export function register({ channels }: ModelShared): void {
  channels.handle('check-cuda-compat', () =>
    startAndSend<GraphicsCheck>('cuda_compat', {}, 20_000).catch(notOk),
  );
  channels.handle('check-disk-space', () => startAndSend<DiskSpace>('disk_space', {}, 15_000).catch(notOk));
  channels.handle('check-system-info', () =>
    startAndSend<SystemInfo>('system_info', {}, 15_000).catch(noSuccess),
  );
  channels.handle('check-vram', checkVram);
  const readCpuLoad = startCpuSampler();
  channels.handle('get-cpu-usage', () => ({ success: true, cpu_percent: readCpuLoad() }));
  channels.handle('check-system-tool', (_event, tool) =>
    startAndSend<ToolCheck>('check_system_tool', { tool }, 30_000).catch(notOk),
  );
  channels.handle('run-full-env-check', () => runFullEnvCheck(pyBridge).catch(() => null));
}
