// The workspace panel's mirror of the desktop: a new picture every two seconds, while somebody looks.
{
  const PERIOD_MS = 2000;
  const MARGIN = 20;
  /** The pointer's places are those on a picture of this width. */
  const POINTER_WIDTH = 1920;

  const MARKUP = `
    <style>
      .desktop-mirror { display: flex; flex-direction: column; height: 100%; background: #000; }
      .desktop-mirror > div { position: relative; display: flex; flex: 1; align-items: center;
        justify-content: center; min-height: 0; overflow: hidden; }
      .desktop-mirror canvas { max-width: 100%; max-height: 100%; }
      .desktop-mirror i { position: absolute; box-sizing: border-box; width: 20px; height: 20px;
        border: 2px solid red; border-radius: 50%; translate: -50% -50%; pointer-events: none; }
      .desktop-mirror footer { display: flex; justify-content: space-between; padding: 6px 10px; color: #aaa;
        font-size: 12px; }
    </style>
    <div class="desktop-mirror">
      <div><canvas width="0" height="0"></canvas><i hidden></i></div>
      <footer><span>📷 实时桌面</span><span id="screenshotStatus">就绪</span></footer>
    </div>`;

  if (typeof _D === 'undefined') Object.assign(window, { _D: {} });
  let timer: number | undefined;
  let view: { canvas: HTMLCanvasElement; pointer: HTMLElement; status: HTMLElement } | undefined;

  const draw = async (picture: string) => {
    const { canvas } = view!;
    const image = new Image();
    image.src = picture;
    await image.decode();
    const { clientWidth, clientHeight } = canvas.parentElement!;
    const scale = Math.min((clientWidth - MARGIN) / image.width, (clientHeight - MARGIN) / image.height, 1);
    // A hidden view has no room.
    if (scale <= 0) return;
    canvas.width = Math.floor(image.width * scale);
    canvas.height = Math.floor(image.height * scale);
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
  };

  const look = async () => {
    const desktop = _D.IS_DESKTOP ? window.vqrDesktop : undefined;
    if (!desktop?.takeScreenshot) return;
    const { status } = view!;
    try {
      const picture = await desktop.takeScreenshot();
      if (!picture) return;
      await draw(picture);
      status.textContent = new Date().toLocaleTimeString();
    } catch {
      status.textContent = '等待截图...';
    }
  };

  _D.SlotManager?.register({
    id: 'desktop',
    type: 'desktop',
    name: '桌面',
    icon: '🖥️',
    render(parent: HTMLElement) {
      parent.innerHTML = MARKUP;
      view = {
        canvas: parent.querySelector('canvas')!,
        pointer: parent.querySelector('i')!,
        status: parent.querySelector('#screenshotStatus')!,
      };
    },
    activate() {
      timer = window.setInterval(look, PERIOD_MS);
    },
    deactivate: () => clearInterval(timer),
    updateMouse(x: number, y: number) {
      if (!view) return;
      const { canvas, pointer } = view;
      const scale = canvas.width / POINTER_WIDTH;
      pointer.hidden = false;
      pointer.style.left = `${x * scale}px`;
      pointer.style.top = `${y * scale}px`;
    },
  } as Slot);
}
