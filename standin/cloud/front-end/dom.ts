// Builds the elements of the page.

type Child = Node | string | false | undefined;
type Properties<Tag extends keyof HTMLElementTagNameMap> = Partial<
  Omit<HTMLElementTagNameMap[Tag], 'style' | 'dataset'>
>;

export function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties<Tag> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const node = Object.assign(document.createElement(tag), properties);
  node.append(...children.filter(child => child !== false && child !== undefined));
  return node;
}

/** Pictures take their room only when they have been read. */
export async function showEnd(screen: HTMLElement): Promise<void> {
  const scroll = () => {
    screen.scrollTop = screen.scrollHeight;
  };
  scroll();
  const unread = [...screen.querySelectorAll('img')].filter(({ complete }) => !complete);
  if (unread.length === 0) return;
  await Promise.allSettled(unread.map(picture => picture.decode()));
  scroll();
}

/** Changes what a scrolling element holds; who looks at its end goes on seeing the end. */
export function followEnd(screen: HTMLElement, change: () => void): void {
  const isAtEnd = screen.scrollHeight - screen.scrollTop - screen.clientHeight < 80;
  change();
  if (isAtEnd) showEnd(screen);
}

const MAX_OUTPUT = 4000;

/** What is kept of a long output. */
export const endOf = (output: string) => output.slice(-MAX_OUTPUT);

/** Adds what a command has printed; the beginning of a long output goes. */
export function appendOutput(screen: HTMLElement, chunk: string): void {
  screen.textContent = endOf(screen.textContent + chunk);
  screen.scrollTop = screen.scrollHeight;
}

export const escapeHtml = (text: string) => create('i', { textContent: text }).innerHTML;

/** Line drawings on a field of 16 by 16. */
const ICONS = {
  plus: 'M8 3v10M3 8h10',
  close: 'M4 4l8 8M12 4l-8 8',
  minimise: 'M3.5 8h9',
  maximise: 'M4 4h8v8H4z',
  check: 'M3.5 8.5l3 3 6-7',
  stop: 'M5 5h6v6H5z',
  send: 'M8 13V3.5M4 7.5l4-4 4 4',
  chevron: 'M4.5 6.5L8 10l3.5-3.5',
  ball: 'M8 2a6 6 0 1 0 0 12A6 6 0 0 0 8 2M5.5 9.2c1.2 1.9 3.8 1.9 5 0M6 6.2v.6M10 6.2v.6',
  shield: 'M8 2l5 2v4c0 3-2.2 5-5 6-2.8-1-5-3-5-6V4z',
  folder: 'M2 4.5h4.5L8 6h6v7H2z',
  tool: 'M3 4l4 4-4 4M8.5 12H13',
  detach: 'M6.5 4H3.5v8.5H12v-3M9 3h4v4M13 3L7.5 8.5',
  dock: 'M13 6.5V3.5H3v9h5M13 13l-4-4M9 12.5V9h3.5',
  cloud: 'M4.5 12.5h7a2.5 2.5 0 0 0 .4-5A4 4 0 0 0 4.3 6.8a2.9 2.9 0 0 0 .2 5.7z',
  chat: 'M3 3.5h10v7H7L4 13v-2.5H3z',
  group:
    'M6 7.5a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM2 13c0-2.2 1.8-3.5 4-3.5S10 10.8 10 13M10.5 3.6a2 2 0 0 1 0 3.8M12 9.7c1.3.5 2 1.7 2 3.3',
} as const;

export function icon(name: keyof typeof ICONS): SVGElement {
  const space = 'http://www.w3.org/2000/svg';
  const drawing = document.createElementNS(space, 'svg');
  drawing.setAttribute('viewBox', '0 0 16 16');
  drawing.setAttribute('class', 'icon');
  const path = document.createElementNS(space, 'path');
  path.setAttribute('d', ICONS[name]);
  drawing.append(path);
  return drawing;
}

export const iconButton = (name: keyof typeof ICONS, title: string, onclick: (event: MouseEvent) => void) =>
  create(
    'button',
    { type: 'button', className: 'icon-button', title, ariaLabel: title, onclick },
    icon(name),
  );

/**
 * Opens a panel above the button that belongs to it, inside the window; the browser closes it again on a click
 * elsewhere.
 */
export function openAbove({ currentTarget }: MouseEvent, panel: HTMLElement): void {
  const { left, top } = (currentTarget as HTMLElement).getBoundingClientRect();
  panel.showPopover();
  panel.style.left = `${Math.min(left, innerWidth - panel.offsetWidth - 8)}px`;
  panel.style.bottom = `${innerHeight - top + 8}px`;
  panel.style.maxHeight = `${top - 16}px`;
}
