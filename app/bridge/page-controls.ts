// What a cloud page needs to live in a frameless window: a drag region, the workspace button and two page scripts.

const NO_DRAG = [
  '.app',
  'input',
  'textarea',
  'button',
  'select',
  'a',
  '.sidebar',
  '.sidebar-scroll',
  // Panels and dialogs
  '.moments-panel',
  '#memberDirModal',
  '.modal-overlay',
  // Cards and carousels
  '.t-card',
  '.card',
  '.card-grid',
  '.t-carousel-track',
  '.t-carousel-wrap',
  '.carousel-dot',
  '.plan-card',
  '.portal-enter-btn',
  // The director panel
  '.dmode-card',
  '.tpc-card',
  '.teacher-card',
  '.member-card',
  '.conv-item',
  '.director-dashboard',
  '.director-cards-row',
  '.teacher-panel',
  '.teacher-grid',
  '.member-panel',
  '.member-grid',
  '.mode-picker',
  '.mode-grid',
  // Navigation and search
  '.back-nav-btn',
  '.search-row input',
  '#teacherSearch',
];

const DRAG_REGION = `
html { -webkit-app-region: drag; }
body.vqr-desktop-mode { box-sizing: border-box; padding-top: 30px; }
${NO_DRAG.join(', ')} { -webkit-app-region: no-drag; }
.messages, .chat-messages, #msgContainer { -webkit-app-region: no-drag; overflow-y: auto; }
::-webkit-scrollbar { width: 6px; height: 6px; }
`;

const PAGE_SCRIPTS = ['agent-timeline.js', 'workspace-panel.js'];

function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
) {
  return Object.assign(document.createElement(tag), properties);
}

function workspaceButton(): HTMLButtonElement {
  const button = create('button', {
    id: 'vqrWorkspaceBtn',
    textContent: '🖥️ 工作区',
    title: '切换工作区面板',
  });
  // Only a handler written as an attribute runs in the page's own context, where the panel's object lives.
  button.setAttribute('onclick', "if (typeof vqrWorkspace !== 'undefined') vqrWorkspace.toggle()");
  return button;
}

/** The page may build its title bar after it has loaded: look for it for five seconds. */
function addWorkspaceButton(): void {
  const search = setInterval(() => {
    const titleBar = document.querySelector('[class*="header"]');
    if (!titleBar) return;
    clearInterval(search);
    titleBar.prepend(workspaceButton());
  }, 200);
  setTimeout(() => clearInterval(search), 5000);
}

/** A page that brings a script itself must not run it twice. */
function addPageScript(name: string): void {
  if ([...document.scripts].some(script => script.src.includes(name))) return;
  const base = location.pathname.replace(/\/[^/]*$/, '');
  document.body.append(create('script', { src: `${base}/js/${name}` }));
}

export function addDesktopControls(): void {
  document.body.classList.add('vqr-desktop-mode');
  document.body.dataset['desktop'] = '1';
  document.head.append(
    create('style', { textContent: DRAG_REGION }),
    create('link', { rel: 'stylesheet', href: '/css/desktop-workspace.css' }),
  );
  addWorkspaceButton();
  PAGE_SCRIPTS.forEach(addPageScript);
}
