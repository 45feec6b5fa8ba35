// What the page that loads the chat scripts gives them. It may set more of their globals, and replace their functions.

declare const marked: typeof import('marked');
declare const API: string;
declare const token: string;
declare const __VQR_CHAT_MESSAGES_EL: HTMLElement;
declare const _getActiveSandbox: (() => { path: string } | null) | undefined;

interface Window {
  vqrDesktop?: import('../../../../../app/bridge/relay').Members<
    typeof import('../../../../../app/bridge/ball').ballDesktopMembers
  >;
}
