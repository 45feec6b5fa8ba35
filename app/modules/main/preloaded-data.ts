// The start-up data record: gathered once behind the splash, handed to every page that asks afterwards.

export interface EngineStatus {
  installed: boolean;
  apiRunning: boolean;
}

export interface PreloadedData {
  modelCatalog: unknown[];
  gpu: { gpu_name: string; [detail: string]: unknown } | null;
  ollamaModels: unknown[];
  pendingDownloads: Record<string, unknown>;
  localModelConfig: { models: unknown[]; [setting: string]: unknown } | null;
  engineStatus: { ollama: EngineStatus; comfyui: EngineStatus };
  envCheck: null;
}

/** Empty until the gathering has finished. */
export const preloaded: { data: PreloadedData | null } = { data: null };
