// Small helpers with which the recorder's pages build what they show. Texts of other programs become text nodes, never
// markup.

export const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;

/** A child that doesn't apply is left out. */
type Child = Node | string | false | null | undefined;

export function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  members: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), members);
  element.append(...children.filter(child => child !== false && child != null));
  return element;
}

/** Copies a text with bold runs and line breaks; whatever else it holds is shown as text or left out. */
export function showMarkup(target: Element, html: string): void {
  const copy = (node: Node): Node[] => {
    if (node.nodeType === Node.TEXT_NODE) return [new Text(node.textContent ?? '')];
    if (node.nodeName === 'BR') return [document.createElement('br')];
    const children = [...node.childNodes].flatMap(copy);
    return node.nodeName === 'B' ? [create('b', {}, ...children)] : children;
  };
  // A document of its own, in which nothing runs and nothing loads.
  target.replaceChildren(...copy(new DOMParser().parseFromString(html, 'text/html').body));
}
