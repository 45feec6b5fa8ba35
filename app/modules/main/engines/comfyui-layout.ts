// Where things lie in the folder of an installed workflow engine.
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getComfyUIBasedir } from '../data/vqr-root';
import { chosenFolder } from './local-models';

/** The folder that the user chose, else the default one. Requests of pages always mean the default one. */
export const getComfyUIDir = () => chosenFolder('comfyuiInstallDir') ?? getComfyUIBasedir();

export const installLayout = (dir: string) => ({
  python: join(dir, 'python_embeded', 'python.exe'),
  main: join(dir, 'ComfyUI', 'main.py'),
  modelPaths: join(dir, 'ComfyUI', 'extra_model_paths.yaml'),
  customNodes: join(dir, 'ComfyUI', 'custom_nodes'),
  models: join(dir, 'ComfyUI', 'models'),
  output: join(dir, 'ComfyUI', 'output'),
  /** What the server prints, of all its runs. */
  log: join(dir, 'comfyui.log'),
  pid: join(dir, 'comfyui.pid'),
  trace: join(dir, 'comfyui-start-trace.log'),
});

export function isInstalledIn(dir: string): boolean {
  const { python, main } = installLayout(dir);
  return existsSync(python) && existsSync(main);
}

/** The download of an install. One that has been broken off is gone on with by the next. */
export const archiveFile = () => join(tmpdir(), 'ComfyUI_windows_portable.7z');
