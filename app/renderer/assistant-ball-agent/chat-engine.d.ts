// What the ball's scripts share with the rest of their page: the bridge, the shell, and the front end's chat scripts.
// Those may be missing, and may declare their globals in any way: test with `typeof`, and assign by the bare name.
// They share one scope with the ball's scripts, so what only those use says in its name that it is the ball's.

type BallBridge = Partial<import('../../bridge/ball').VqrBall>;
type BallModel = import('../../channels/assistant').BallModel;
type PetCard = import('../../channels/assistant').PetCard;
type PetConfig = import('../../channels/assistant').PetConfig;
type PetScheme = import('../../channels/assistant').PetScheme;
type PetSchemeName = import('../../channels/assistant').PetSchemeName;
type PetState = import('../../channels/assistant').PetState;

interface PageDesktop {
  cancelExecuteTool?(id: string): Promise<unknown>;
}

interface Window {
  vqrBall?: BallBridge;
  vqrDesktop?: PageDesktop;
  /** An answer is on its way. */
  __ballRunning?: boolean;
  __abInited?: boolean;
}

declare const ballUI: import('../assistant-ball.page').BallUI;

/** An image that goes with a question. */
interface BallAttachment {
  source: 'inline' | 'upload';
  name: string;
  mime: string;
  data: string;
  size?: number;
  fileId?: string;
  textContent?: string;
  localPath?: string;
}

interface BallConversation {
  type: 'task';
  targetId: string;
  name: string;
}

type Attachments = readonly object[] | null;

// The chat engine's operations
declare const sendTaskMessage:
  | ((text: string, attachments: Attachments, options: { skipButton: true; model: string }) => unknown)
  | undefined;
declare const sendLocalModelMessage:
  | ((model: string, text: string, attachments: Attachments) => unknown)
  | undefined;
declare const stopStreaming: (() => void) | undefined;
declare const loadTaskHistory: ((id: string) => unknown) | undefined;
declare const addUserMessage: ((text: string, _: null, attachments: Attachments) => void) | undefined;
declare const addAssistantMessage: ((markdown: string) => void) | undefined;
declare const renderMarkdown: ((markdown: string) => string) | undefined;
declare const showToast: ((kind: 'warning' | 'success' | 'info' | 'error', text: string) => void) | undefined;
declare const initChatScrollListener: (() => void) | undefined;
declare const isNearBottom: ((element: Element) => boolean) | undefined;

// Called by the engine by their names at every call, so that the ball can put its own in their place
declare let resetSendButton: (() => void) | undefined;
declare let _onStreamReaderError: ((error: unknown, streamKey: unknown) => void) | undefined;
declare let smartScrollToBottom: ((container: Element) => void) | undefined;
declare let ensureEnvSnapshot: (() => Promise<object>) | undefined;

// Where the engine renders and what it sends along
declare let __VQR_CHAT_MESSAGES_EL: HTMLElement;
declare let __VQR_MSG_INPUT_EL: HTMLElement;
declare let __VQR_SEND_BTN_EL: HTMLElement;
declare let __VQR_SCROLL_BTN_EL: null;
declare let currentConversation: BallConversation;
declare let currentTeacher: null;
declare let API: string;
declare let token: string;
declare let user: unknown;
declare let _attachments: BallAttachment[];
declare let _clearAttachments: () => void;
declare let _saveMsgCache: () => void;
declare let _invalidateMsgCache: () => void;
declare let _getActiveSandbox: () => { level: 'normal'; path: string } | null;
declare let _autoScroll: boolean;
declare let messages: unknown[] | undefined;
declare let _taskSessionId: string | undefined;
declare const _taskIdToSession: Record<string, string> | Map<string, string> | undefined;

type MediaKind = 'image' | 'video' | 'music';

interface CloudEngine {
  id?: string;
  name?: string;
  price?: number | string;
  unit?: string;
}

interface LocalEngine {
  name: string;
  label: string;
}

declare const VQRMediaPick:
  | {
      load?(): Promise<unknown>;
      /** Nothing until it has loaded. */
      summary(): {
        cloud: { image?: CloudEngine | null; video: CloudEngine[]; music?: CloudEngine | null };
        local: { image: LocalEngine[]; music: LocalEngine[] };
      } | null;
      effAll(): Record<MediaKind, string>;
      set(kind: MediaKind, value: string): void;
      vidLabel?(name: string): string;
    }
  | undefined;
