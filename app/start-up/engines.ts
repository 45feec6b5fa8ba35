// Starts the local AI engines afresh: the model runner first, then the workflow engine beside everything that follows.
import { splashSend } from '../splash/splash-window';
import { guarded, load } from './late-modules';

export interface Engines {
  ollamaRunning: boolean;
  /** Never rejects. */
  comfyui: Promise<boolean>;
}

export async function startEngines(): Promise<Engines> {
  try {
    await load('engines/splash-launcher').killStaleServices();
  } catch {
    // The engines' own start deals with a server that is still there.
  }
  const ollamaRunning = await start('Ollama', 'detectAndStartOllama');
  return { ollamaRunning, comfyui: start('ComfyUI', 'detectAndStartComfyUI') };
}

async function start(
  name: string,
  starter: 'detectAndStartOllama' | 'detectAndStartComfyUI',
): Promise<boolean> {
  const isRunning = await guarded('警告', '启动', `${name} 检测异常: %s`, () =>
    load('engines/splash-launcher')[starter](load('processes/py_bridge'), splashSend),
  );
  return isRunning ?? false;
}
