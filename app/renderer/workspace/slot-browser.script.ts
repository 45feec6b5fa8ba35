// The workspace panel's browser. In the desktop program it is a real browser view, on which the agent works as well.
{
  /** The shell's element for a page of its own. */
  type GuestView = HTMLElement & { getWebContentsId(): number };

  const SANDBOX = 'allow-scripts allow-same-origin allow-forms allow-popups';

  if (typeof _D === 'undefined') Object.assign(window, { _D: {} });
  const desktop = _D.IS_DESKTOP ? window.vqrDesktop : undefined;
  let view: HTMLElement | undefined;

  /** In the frame of an ordinary page such an address would be a script of that page. */
  const isScript = (address: string) =>
    URL.canParse(address, location.href) && new URL(address, location.href).protocol === 'javascript:';

  const load = (address: string) => {
    if (!isScript(address)) view?.setAttribute('src', address);
  };

  const guestView = (start: string) => {
    const guest = document.createElement('webview') as GuestView;
    guest.setAttribute('allowpopups', '');
    guest.style.cssText = 'display: flex; width: 100%; height: 100%; border: 0;';
    guest.addEventListener('dom-ready', () => {
      try {
        desktop?.reportBrowserWebview?.(guest.getWebContentsId());
      } catch {
        // The agent's tool says that there is no browser.
      }
    });
    // Until now it was deaf to other addresses. Later it may have gone on from there by itself.
    guest.addEventListener('dom-ready', () => slot.url && slot.url !== start && load(slot.url), {
      once: true,
    });
    return guest;
  };

  const renderFrame = (parent: HTMLElement, start: string) => {
    parent.innerHTML = `
      <div style="display: flex; flex-direction: column; height: 100%">
        <form style="display: flex; gap: 6px; padding: 6px">
          <input style="flex: 1; min-width: 0" aria-label="网址" />
          <button>Go</button>
        </form>
        <iframe sandbox="${SANDBOX}" style="flex: 1; border: 0; background: #fff"></iframe>
      </div>`;
    const address = parent.querySelector('input')!;
    address.value = start;
    parent.querySelector('form')!.addEventListener('submit', event => {
      event.preventDefault();
      load(address.value);
    });
    view = parent.querySelector('iframe')!;
  };

  const slot = {
    id: 'browser',
    type: 'browser',
    name: '浏览器',
    icon: '🌐',
    url: '',
    render(parent: HTMLElement) {
      // The page may have sent the browser somewhere before anybody looked at it.
      const start = parent.dataset['url'] || slot.url || 'about:blank';
      if (desktop) view = guestView(start);
      else renderFrame(parent, start);
      load(start);
      if (desktop) parent.append(view!);
    },
    /** The page goes on behind the other tabs. */
    deactivate() {},
    navigate(url: string) {
      slot.url = url;
      load(url);
    },
  };
  _D.SlotManager?.register(slot);
}
