// Where messages are rendered, and how the view follows them.

const NEAR_PX = 60;

let _autoScroll = true;
let watchedTarget: HTMLElement | undefined;

const isNearBottom = ({ scrollHeight, scrollTop, clientHeight }: Element) =>
  scrollHeight - scrollTop - clientHeight < NEAR_PX;

function followReader(): void {
  if (watchedTarget) _autoScroll = isNearBottom(watchedTarget);
}

function initChatScrollListener(): void {
  watchedTarget?.removeEventListener('wheel', followReader);
  watchedTarget = __VQR_CHAT_MESSAGES_EL;
  watchedTarget.addEventListener('wheel', followReader, { passive: true });
}

function smartScrollToBottom(container: Element): void {
  if (_autoScroll) container.scrollTop = container.scrollHeight;
}
