// The commands that stop the local AI engines: they run as processes of their own and would outlive the program.
import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const loadLauncher = () =>
  require('../modules/main/splash-launcher') as typeof import('../modules/main/splash-launcher');

const RUNNERS = "Get-Process -Name '*ollama*','*llama-server*' -EA SilentlyContinue";
const FREE_ENGINE_PORT = [
  '$conn = Get-NetTCPConnection -LocalPort 8188 -State Listen -EA SilentlyContinue',
  'if ($conn) { Stop-Process -Id $conn.OwningProcess -Force }',
];

/** By the id that the workflow engine's start wrote down, provided that the id still belongs to the engine. */
function killRecordedEngine(): string[] {
  try {
    const id = Number(readFileSync(join(loadLauncher().getComfyUIDir(), 'comfyui.pid'), 'utf8'));
    if (!Number.isInteger(id) || id <= 0) return [];
    return [
      `Get-CimInstance Win32_Process -Filter 'ProcessId=${id}' -EA SilentlyContinue | ` +
        "Where-Object { $_.CommandLine -like '*ComfyUI*main.py*' } | " +
        'ForEach-Object { Stop-Process -Id $_.ProcessId -Force -EA SilentlyContinue }',
    ];
  } catch {
    return [];
  }
}

/** The rule that finds the workflow engine without a recorded id. */
function killFoundEngines(): string[] {
  try {
    return [loadLauncher().COMFYUI_KILL_PS];
  } catch {
    return [];
  }
}

const powershell = (parts: string[], detached: boolean) =>
  spawn('powershell', ['-NoProfile', '-Command', parts.join('; ')], {
    detached,
    stdio: 'ignore',
    windowsHide: true,
  });

/** Asks the model runner politely first. */
export const killEngines = (): ChildProcess =>
  powershell(
    [
      ...killRecordedEngine(),
      `${RUNNERS} | Stop-Process`,
      'Start-Sleep -Milliseconds 500',
      `${RUNNERS} | Stop-Process -Force`,
      ...killFoundEngines(),
      ...FREE_ENGINE_PORT,
    ],
    false,
  );

/** Goes on by itself after the program has ended. */
export function killEnginesDetached(): void {
  const kill = powershell(
    [...killRecordedEngine(), `${RUNNERS} | Stop-Process -Force`, ...killFoundEngines(), ...FREE_ENGINE_PORT],
    true,
  );
  // The next start stops what a failed kill leaves behind.
  kill.on('error', () => {});
  kill.unref();
}
