// Sets Chromium up, before it starts.
import { app } from 'electron';
import { messageOf } from '../common/error-text';
import { pickPortSync } from './cdp-port';

const SWITCHES = {
  // Pages of hidden or covered windows keep their pace.
  'disable-backgrounding-occluded-windows': 'true',
  'disable-renderer-backgrounding': 'true',
  'js-flags': '--max-old-space-size=4096',
};

function debuggingPort(): number {
  try {
    return pickPortSync();
  } catch (error) {
    console.warn('[CDP] 自动选端口失败，退回 9222:', messageOf(error));
    return 9222;
  }
}

export function setChromiumSwitches(): void {
  process.env['ELECTRON_DISABLE_SECURITY_WARNINGS'] = 'true';
  for (const [name, value] of Object.entries(SWITCHES)) app.commandLine.appendSwitch(name, value);
}

/**
 * Development scripts attach to the running program through this port, which is written down for them: only the
 * process that holds the lock may pick it.
 */
export function openDebuggingPort(): void {
  if (!app.isPackaged) app.commandLine.appendSwitch('remote-debugging-port', String(debuggingPort()));
}
