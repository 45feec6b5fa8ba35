// Every channel between the pages and the main process, with its signature: the one contract that both sides are
// checked against. Arguments come from a page: the types say what is meant, handlers still test what they get.
import type { IpcMainEvent, IpcMainInvokeEvent, IpcRendererEvent, WebContents } from 'electron';
import type { ProgressInfo, UpdateInfo } from 'electron-updater';
import type { MemorySnapshot, SelfcheckList } from './modules/main/lib/memory-snapshot';
import type { StorageReport } from './modules/main/local-cleaner';
import type { PreloadedData } from './modules/main/preloaded-data';
import type { ScriptRunRequest, ScriptRunResult } from './modules/main/script-run-impl';
import type { SkillEntry } from './modules/main/tool-hub/skills-library';
import type {
  ExecuteReply,
  ProgressEvent,
  ToolInstruction,
  ToolResult,
  ToolSchema,
} from './modules/main/tool-types';
import type { VoiceSample } from './modules/main/voice-sample';
import type { SplashStatus } from './splash/status';

export type OkReply = { ok: true } | { ok: false; error: string };
export type DataReply<Data> = { ok: true; data: Data } | { ok: false; error: string };
export type Failure = { success: false; error: string };
export type SuccessReply = { success: true } | Failure;

/** The page awaits an answer. */
export interface RequestChannels {
  // Tool runs
  'execute-tool': (instruction: ToolInstruction) => ExecuteReply;
  'cancel-execute-tool': (request: { execute_id?: string }) => { ok: true; killed: number };
  'approval-answer': (answer: { pendingId: string; outcome: string }) => OkReply;
  'memory-snapshot': (request?: { workspaceDir?: string }) => DataReply<MemorySnapshot>;
  'memory-selfcheck': () => DataReply<SelfcheckList>;
  'get-tool-schemas': () => ToolSchema[];
  'skills-get-library': () => SkillEntry[];
  // Main window and shell
  'window-is-maximized': () => boolean;
  'open-image-viewer': (dataUrl?: unknown) => true;
  'get-cloud-url': () => string;
  'debug-window-state': () => Record<string, unknown>;
  'export-debug-pack': () => { success: true; path: string } | Failure;
  'get-tools-dir': () => { path: string; exists: boolean };
  'get-server-status': () => { reachable: true; cloud_url: string; mode: 'local'; version: string };
  'get-preloaded-data': () => PreloadedData | null;
  // Floating task windows
  'create-floating-window': (request: {
    taskId: string;
    taskName?: string;
    x?: number;
    y?: number;
    urlParams?: string;
  }) => { success: true; windowId: number } | Failure;
  'move-floating-window': (request: { taskId: string; x: number; y: number }) => SuccessReply;
  'close-floating-window': (request: { taskId: string }) => SuccessReply;
  'focus-floating-window': (request: { taskId: string }) => SuccessReply;
  // Updates
  'vqr-check-update': () => ({ dev: true } | { checking: true } | { error: string }) & { version: string };
  'vqr-download-update': () => { dev: true } | { downloading: true } | { error: string };
  'vqr-quit-install': () => { dev: true } | { ok: true } | { error: string };
  // Key-value store and disk clean-up
  'store-get': (key: string) => unknown;
  'store-set': (key: string, value: unknown) => boolean;
  /** Merges members into the record under the key `config`, so that overlapping changes keep each other's. */
  'store-merge-config': (changes: unknown) => SuccessReply;
  'get-local-storage-info': (request: { workspacePaths?: string[] }) => DataReply<StorageReport>;
  'clean-local-storage': (request: {
    key?: string;
    workspacePaths?: string[];
    logRetentionDays?: number;
  }) => { ok: true; cleaned: number } | { ok: false; error: string };
  // Miscellaneous relays of the shell
  'clipboard-get': () => string;
  'clipboard-set': (text?: unknown) => { success: true };
  'script-run': (path: string, type?: ScriptRunRequest['type'], args?: string) => ScriptRunResult;
  'dialog-show': (title: string | undefined, message: string, type?: string) => ToolResult;
  ocr: (imagePath: string, language?: string) => ToolResult;
  'window-mgmt': (
    action: string,
    title?: string,
    bounds?: { x: number; y: number; width: number; height: number },
  ) => ToolResult;
  'process-mgmt': (action: string, pid?: number, name?: string) => ToolResult;
  /** Answers the data of the command's reply, or fails with its message. */
  'py-bridge-invoke': (cmd: string, args?: Record<string, unknown>, timeout?: number) => unknown;
  'py-bridge-ready': () => boolean;
  'tts-preview': (voice?: unknown) => VoiceSample;
  // Duty agents
  'duty-workflow-get': (agentId?: unknown) => { success: true; workflow: unknown } | Failure;
  'duty-workflow-save': (request?: { agentId?: unknown; workflow?: unknown }) => SuccessReply;
  'duty-prompt-get': (agentId?: unknown) => { success: true; prompt: string | null } | Failure;
  'duty-prompt-save': (request?: { agentId?: unknown; prompt?: unknown }) => SuccessReply;
  'custom-agents-get': () => { success: true; agents: unknown[] } | Failure;
  'custom-agents-save': (request?: { agents?: unknown }) => SuccessReply;
  // Brain cockpit
  'brain-panel-status': (rootPath?: unknown, auth?: unknown) => unknown;
  'brain-files-map': (rootPath?: unknown) => unknown;
  'brain-open-user-global': (key?: unknown) => unknown;
  'brain-open-project-file': (payload?: unknown) => unknown;
  // Brain git console
  'brain-git-overview': (rootPath?: unknown) => unknown;
  'brain-git-status': (rootPath?: unknown) => unknown;
  'brain-git-log': (rootPath?: unknown, limit?: unknown) => unknown;
  'brain-git-diff': (rootPath?: unknown, opts?: unknown) => unknown;
  'brain-git-ops': (rootPath?: unknown, payload?: unknown) => unknown;
  // Brain outbound whitelist and security events
  'brain-exfil-whitelist-get': (rootPath?: unknown) => unknown;
  'brain-exfil-whitelist-add': (rootPath?: unknown, item?: unknown) => unknown;
  'brain-exfil-whitelist-remove': (rootPath?: unknown, name?: unknown) => unknown;
  'brain-exfil-whitelist-freeze': (rootPath?: unknown) => unknown;
  'brain-exfil-guess-type': (url?: unknown) => unknown;
  'brain-exfil-security-events': (rootPath?: unknown, limit?: unknown) => unknown;
  // Brain memory
  'brain-memory-list': (rootPath?: unknown) => unknown;
  'brain-memory-ops': (request: { rootPath: unknown; op: unknown }) => unknown;
  // Brain members without a handler
  'brain-unauth-ack': (payload?: unknown) => unknown;
  'brain-select-folder': () => unknown;
  'brain-auto-learn-toggle': (rootPath?: unknown, enabled?: unknown) => unknown;
  // Programming pipeline
  'pipeline-cleanup': (payload?: unknown) => unknown;
  'pipeline-soften-lock': (payload?: unknown) => unknown;
  // Skill store
  'vqr-skill-install': (payload?: unknown) => unknown;
  'vqr-skill-remove': (payload?: unknown) => unknown;
  'vqr-skill-list-my': () => unknown;
  'vqr-skill-get': (payload?: unknown) => unknown;
  // Private agents
  'vqr-agent-save': (payload?: unknown) => unknown;
  'vqr-agent-remove': (payload?: unknown) => unknown;
  'vqr-agent-list': () => unknown;
  'vqr-agent-get': (payload?: unknown) => unknown;
  // Local conversations
  'vqr-session-list': (opts?: unknown) => unknown;
  'vqr-session-load': (id?: unknown, opts?: unknown) => unknown;
  'vqr-session-create': (id?: unknown, meta?: unknown) => unknown;
  'vqr-session-append': (id?: unknown, events?: unknown) => unknown;
  'vqr-session-delete': (id?: unknown, opts?: unknown) => unknown;
  'vqr-session-usage': () => unknown;
  'vqr-session-rebuild': () => unknown;
  'vqr-session-purge-trash': () => unknown;
  'vqr-session-patch': (id?: unknown, patch?: unknown) => unknown;
  'vqr-session-migrate-one': (id?: unknown, detail?: unknown) => unknown;
  'vqr-session-migrate-progress': () => unknown;
  // Agent armory and MCP
  'armory-resolve': (agentConfigJson?: unknown, apiBase?: unknown, token?: unknown) => unknown;
  'armory-connect-mcp': (loader?: unknown) => unknown;
  'armory-disconnect-mcp': () => unknown;
  'mcp-list-tools': () => unknown;
  'mcp-call-tool': (request: { name: string; args: unknown }) => unknown;
  // Workspace recorder
  'rpa-open-panel': () => unknown;
  'rpa-close-panel': () => unknown;
  'rpa-start-recording': (name?: unknown) => unknown;
  'rpa-stop-recording': () => unknown;
  'rpa-get-session': () => unknown;
  'rpa-delete-session-step': (index?: unknown) => unknown;
  'rpa-insert-session-step': (step?: unknown) => unknown;
  'rpa-edit-session-step': (index?: unknown, patch?: unknown) => unknown;
  'rpa-move-session-step': (index?: unknown, dir?: unknown) => unknown;
  'rpa-save-session': (name?: unknown, folder?: unknown, description?: unknown) => unknown;
  'rpa-list-folders': () => unknown;
  'rpa-test-run-session': () => unknown;
  'rpa-cancel-session': () => unknown;
  'rpa-edit-session': (file?: unknown) => unknown;
  'rpa-input-submit': (text?: unknown) => unknown;
  'rpa-input-cancel': () => unknown;
  'rpa-list-scripts': () => unknown;
  'rpa-rename': (oldName?: unknown, newName?: unknown) => unknown;
  'rpa-delete': (name?: unknown) => unknown;
  'rpa-get-scripts-dir': () => unknown;
  'rpa-set-scripts-dir': (dir?: unknown) => unknown;
  'rpa-pick-scripts-dir': () => unknown;
  // Assistant ball, desktop mode and workspace panel
  'assistant-ball-toggle': () => unknown;
  'assistant-ball-show': () => unknown;
  'assistant-ball-hide': () => unknown;
  'assistant-ball-get-config': () => unknown;
  'assistant-ball-set-config': (cfg?: unknown) => unknown;
  'desktop-mode-enter': (workspaceWidth?: unknown) => unknown;
  'desktop-mode-exit': () => unknown;
  'select-workspace': () => unknown;
  'get-default-workspace': () => unknown;
  'ensure-workspace': (path?: unknown) => unknown;
  'take-screenshot': () => unknown;
  'workspace-type': (text?: unknown) => unknown;
  'workspace-key': (keys?: unknown) => unknown;
  'select-video-file': () => unknown;
  'select-video-files': () => unknown;
  // Environment panel
  'check-python-env': () => unknown;
  'get-env-snapshot': () => unknown;
  'install-python-deps': (cardId?: unknown) => unknown;
  'install-rapidocr': (cardId?: unknown) => unknown;
  'uninstall-rapidocr': (cardId?: unknown) => unknown;
  'install-video-deps': (cardId?: unknown) => unknown;
  'uninstall-video-deps': (cardId?: unknown) => unknown;
  'install-hyperframes': (cardId?: unknown) => unknown;
  'uninstall-hyperframes': (cardId?: unknown) => unknown;
  'preview-read-file': (filePath?: unknown) => unknown;
  'preview-write-file': (filePath?: unknown, content?: unknown) => unknown;
  'install-office-doc': (cardId?: unknown) => unknown;
  'uninstall-office-doc': (cardId?: unknown) => unknown;
  // Engine deployment
  'run-full-env-check': () => unknown;
  'check-cuda-compat': () => unknown;
  'check-disk-space': () => unknown;
  'check-system-info': () => unknown;
  'check-vram': () => unknown;
  'get-cpu-usage': () => unknown;
  'check-system-tool': (tool?: unknown) => unknown;
  'install-system-tool': (cardId?: unknown, tool?: unknown) => unknown;
  'uninstall-system-tool': (tool?: unknown) => unknown;
  'uninstall-deps': (type?: unknown) => unknown;
  'install-cuda-torch': (cardId?: unknown) => unknown;
  'uninstall-cuda-torch': () => unknown;
  'install-ollama': (cardId?: unknown) => unknown;
  'uninstall-ollama-program': () => unknown;
  'start-ollama-serve': () => unknown;
  'check-ollama-api': () => unknown;
  'stop-py-bridge': () => unknown;
  'cancel-install': (cardId?: unknown) => unknown;
  // ComfyUI engine and outputs
  'install-comfyui': (cardId?: unknown) => unknown;
  'uninstall-comfyui': (cleanOnly?: unknown) => unknown;
  'check-comfyui': () => unknown;
  'start-comfyui-serve': () => unknown;
  'stop-comfyui-serve': () => unknown;
  'check-comfyui-api': () => unknown;
  'ensure-comfyui-nodes': (force?: unknown) => unknown;
  'get-comfyui-object-info': () => unknown;
  'get-comfyui-output-dir': () => unknown;
  'open-comfyui-output': (opts?: unknown) => unknown;
  'save-comfyui-image': (imgUrl?: unknown, filename?: unknown, targetDir?: unknown) => unknown;
  'list-comfy-outputs': (opts?: unknown) => unknown;
  'list-comfy-loras': (basket?: unknown) => unknown;
  'open-lora-folder': (basket?: unknown) => unknown;
  // Model library
  'ollama-list': () => unknown;
  'ollama-ps': () => unknown;
  'ollama-pull': (downloadUrl?: unknown, ollamaTag?: unknown) => unknown;
  'ollama-import-local-gguf': (ggufPath?: unknown, ollamaTag?: unknown) => unknown;
  'ollama-delete': (modelName?: unknown) => unknown;
  'ollama-stop': (modelName?: unknown) => unknown;
  'stop-ollama-serve': () => unknown;
  'get-local-models-config': () => unknown;
  'save-local-models-config': (data?: unknown) => unknown;
  'select-model-dir': (defaultPath?: unknown) => unknown;
  'select-model-file': (opts?: unknown) => unknown;
  'set-ollama-models-dir': (dir?: unknown) => unknown;
  'get-comfyui-models-dir': () => unknown;
  'set-comfyui-models-dir': (dir?: unknown) => unknown;
  'check-comfyui-model-files': (filenames?: unknown) => unknown;
  'download-comfyui-model': (
    url?: unknown,
    filename?: unknown,
    targetDir?: unknown,
    subdir?: unknown,
  ) => unknown;
  'comfyui-import-model': (modelPath?: unknown, subdir?: unknown) => unknown;
  'delete-comfyui-file': (filename?: unknown, subdir?: unknown) => unknown;
  'cancel-model-download': (modelName?: unknown) => unknown;
  'scan-pending-downloads': () => unknown;
  // Voice cloning
  'install-cosyvoice': (cardId?: unknown) => unknown;
  'uninstall-cosyvoice': (cardId?: unknown) => unknown;
  'check-cosyvoice': () => unknown;
  'verify-cosyvoice': () => unknown;
  'fix-cosy-python': (cardId?: unknown) => unknown;
  'list-cosy-voices': () => unknown;
  'generate-cosy-voice': (request: { name: unknown; srcAudioPath: unknown; promptText: unknown }) => unknown;
  'delete-cosy-voice': (name?: unknown) => unknown;
  'preview-cosy-voice': (name?: unknown) => unknown;
  'select-audio-file': () => unknown;
  // Sandbox, media and clues
  'app:get-install-dir': () => unknown;
  'get-default-out-dir': () => unknown;
  'sandbox-list-files': () => unknown;
  'sandbox-open-root': () => unknown;
  'reveal-path': (opts?: unknown) => unknown;
  'sandbox-conv-load': () => unknown;
  'sandbox-conv-save': (key?: unknown, val?: unknown) => unknown;
  'ui-pref-load': () => unknown;
  'ui-pref-save': (key?: unknown, val?: unknown) => unknown;
  'video-set-out-base': (dir?: unknown) => unknown;
  'video-get-out-dir': () => unknown;
  'video-open-out-dir': () => unknown;
  'sandbox-video-thumb': (path?: unknown) => unknown;
  'video-extract-last-frame': (path?: unknown) => unknown;
  'sandbox-delete-file': (filePath?: unknown) => unknown;
  'save-remote-media': (url?: unknown, hintName?: unknown, sandboxPath?: unknown) => unknown;
  'save-base64-media': (dataUrl?: unknown, sandboxPath?: unknown) => unknown;
  'move-comfy-output': (opts?: unknown) => unknown;
  'sandbox-save-import': (srcPath?: unknown) => unknown;
  'local-file-read-data-url': (fp?: unknown) => unknown;
  'get-attachment': (attachmentId?: unknown) => unknown;
  'zodur-pick-save-dir': () => unknown;
  'zodur-open-save-dir': (dir?: unknown) => unknown;
  'wechat-clue-get-dir': () => unknown;
  'wechat-clue-set-dir': (dir?: unknown) => unknown;
  'wechat-clue-pick-dir': () => unknown;
  'wechat-clue-list': () => unknown;
  'wechat-clue-clear': () => unknown;
  // Assistant ball and overlay ruler
  'assistant-ball-get-cloud-models': () => unknown;
  'assistant-ball-get-models': () => unknown;
  'assistant-ball-get-api-info': () => { apiBase: string; token: string; user: unknown };
  'assistant-ball-context-menu': () => unknown;
  'assistant-ball-get-pet-config': () => unknown;
  'assistant-ball-set-pet-config': (cfg?: unknown) => unknown;
  'assistant-ball-pick-pet-card': () => unknown;
  'job-kill-local': (request: { job_id?: string }) => OkReply;
  'assistant-ball-pick-dir': () => unknown;
  'assistant-ball-get-default-workdir': () => unknown;
  'overlay-get-bounds': () => unknown;
  'overlay-get-screen-info': () => unknown;
  // Update channels without a bridge member
  'check-for-update': () => SuccessReply & { info?: UpdateInfo };
  'start-update-download': () => SuccessReply;
  'quit-and-install': () => SuccessReply;
}

/** The page sends and goes on. */
export interface OneWayChannels {
  // Main window and shell
  'window-minimize': () => void;
  'window-maximize': () => void;
  'window-close': () => void;
  'open-external': (url?: unknown) => void;
  'force-refocus': () => void;
  'force-refocus-deep': () => void;
  'toggle-devtools': () => void;
  'show-error': (title?: unknown, message?: unknown) => void;
  'browser-navigate-ack': (url?: unknown) => void;
  // Floating task windows
  'floating-minimize': () => void;
  'floating-maximize': () => void;
  'dock-floating-window': (taskId?: unknown) => void;
  // Assistant ball, desktop mode and workspace panel
  'workspace-browser-set-active': (id?: unknown) => void;
  // Assistant ball and overlay ruler
  'assistant-ball-set-ignore-mouse': (ignore?: unknown) => void;
  'assistant-ball-drag-start': () => void;
  'assistant-ball-drag-move': () => void;
  'assistant-ball-set-bounds': (request?: unknown) => void;
  'overlay-set-ignore-mouse': (ignore?: unknown) => void;
  'overlay-set-position': (request?: unknown) => void;
  'overlay-set-bounds': (request?: unknown) => void;
}

/** The page stands still until the answer is there. */
export interface SyncChannels {
  // Main window and shell
  'force-refocus-sync': () => boolean;
  // Start-up
  'get-preloaded-data-sync': () => PreloadedData | null;
}

/** The main process sends to a page. */
export interface PushChannels {
  // Tool runs
  'tool-progress': (event: ProgressEvent) => void;
  // Main window and shell
  'browser-navigate': (address: string) => void;
  // Floating task windows
  'dock-task': (taskId: unknown) => void;
  // Workspace recorder
  'rpa-recording-event': (payload?: unknown) => void;
  // Environment panel
  'install-progress': (payload?: unknown) => void;
  'install-done': (payload?: unknown) => void;
  // ComfyUI engine and outputs
  'comfy-sampling-progress': (payload?: unknown) => void;
  // Model library
  'model-progress': (payload?: unknown) => void;
  // Sandbox, media and clues
  'video-op-progress': (payload?: unknown) => void;
  // Assistant ball and overlay ruler
  'assistant-ball-apply-pet': (payload?: unknown) => void;
  'assistant-ball-open-settings': () => void;
  'overlay-bounds-changed': (payload?: unknown) => void;
  // Updates
  'update-available': (update: { version: string; currentVersion: string; autoDownload: true }) => void;
  'update-not-available': () => void;
  'update-progress': (
    download: Pick<ProgressInfo, 'percent' | 'transferred' | 'total' | 'bytesPerSecond'>,
  ) => void;
  'update-downloaded': () => void;
  'update-error': (failure: { message: string }) => void;
  // Splash
  'splash-status': (status: SplashStatus) => void;
}

type RequestHandlers = {
  [C in keyof RequestChannels]: (
    event: IpcMainInvokeEvent,
    ...args: Parameters<RequestChannels[C]>
  ) => ReturnType<RequestChannels[C]> | Promise<ReturnType<RequestChannels[C]>>;
};

/** The shell's channel registry as handlers see it: a handler that doesn't fit its channel fails the build. */
export interface ChannelRegistry {
  handle<C extends keyof RequestChannels>(channel: C, handler: RequestHandlers[C]): void;
  on<C extends keyof OneWayChannels>(
    channel: C,
    listener: (event: IpcMainEvent, ...args: Parameters<OneWayChannels[C]>) => void,
  ): unknown;
  on<C extends keyof SyncChannels>(channel: C, listener: (event: IpcMainEvent) => void): unknown;
  removeAllListeners(channel: keyof OneWayChannels): unknown;
}

/** The shell's channels as scripts beside a page see them. */
export interface ChannelClient {
  invoke<C extends keyof RequestChannels>(
    channel: C,
    ...args: Parameters<RequestChannels[C]>
  ): Promise<Awaited<ReturnType<RequestChannels[C]>>>;
  send<C extends keyof OneWayChannels>(channel: C, ...args: Parameters<OneWayChannels[C]>): void;
  sendSync<C extends keyof SyncChannels>(channel: C): ReturnType<SyncChannels[C]>;
  on<C extends keyof PushChannels>(
    channel: C,
    listener: (event: IpcRendererEvent, ...args: Parameters<PushChannels[C]>) => void,
  ): unknown;
  removeListener<C extends keyof PushChannels>(
    channel: C,
    listener: (event: IpcRendererEvent, ...args: Parameters<PushChannels[C]>) => void,
  ): unknown;
}

/** Sends a push to a page, checked against its signature. */
export function push<C extends keyof PushChannels>(
  page: Pick<WebContents, 'send'>,
  channel: C,
  ...args: Parameters<PushChannels[C]>
): void {
  page.send(channel, ...args);
}
