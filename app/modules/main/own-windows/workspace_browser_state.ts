// Which page the workspace panel's browser shows: the id under which Electron knows it.

let activeId: number | null = null;

/** Whatever is no id means that there is no such page any more. */
export function setActiveWebviewId(id: unknown): void {
  activeId = typeof id === 'number' && id > 0 ? id : null;
}

export const getActiveWebviewId = () => activeId;
