// Modules that the start loads only when it comes to them, each in a guarded step: what is damaged costs its own step.
import { format } from 'node:util';
import { messageOf } from '../common/error-text';
import { writeLog } from '../common/logger';

/** Path below `modules/main` to what the module offers. */
interface LateModules {
  'brain/brain-alive': typeof import('../modules/main/brain/brain-alive');
  'brain/brain-watch': typeof import('../modules/main/brain/brain-watch');
  'engines/splash-launcher': typeof import('../modules/main/engines/splash-launcher');
  'engines/splash-preloader': typeof import('../modules/main/engines/splash-preloader');
  'environment/deps-selfheal': typeof import('../modules/main/environment/deps-selfheal');
  'environment/deps-selfheal-pkgs': typeof import('../modules/main/environment/deps-selfheal-pkgs');
  'ipc/agent-armory': typeof import('../modules/main/ipc/agent-armory');
  'ipc/ipc-handlers': typeof import('../modules/main/ipc/ipc-handlers');
  'ipc/model-handlers': typeof import('../modules/main/ipc/model-handlers');
  'own-windows/local-media': typeof import('../modules/main/own-windows/local-media');
  'own-windows/main-window/content-security': typeof import('../modules/main/own-windows/main-window/content-security');
  'processes/env-path-guard': typeof import('../modules/main/processes/env-path-guard');
  'processes/left-running': typeof import('../modules/main/processes/left-running');
  'processes/py_bridge': typeof import('../modules/main/processes/py_bridge');
}

export const load = <Path extends keyof LateModules>(path: Path) =>
  require(`../modules/main/${path}`) as LateModules[Path];

/**
 * Runs a step whose failure must not end the start: it is logged with its reason in place of `%s`. A step that awaits
 * nothing is done when this returns.
 */
export async function guarded<Value>(
  level: '警告' | '错误',
  tag: string,
  text: string,
  step: () => Value | Promise<Value>,
): Promise<Value | undefined> {
  try {
    return await step();
  } catch (error) {
    writeLog(level, tag, format(text, messageOf(error)));
    return undefined;
  }
}
