// What the slots find in the page that loads them. In an ordinary browser there is no desktop program behind it.

/** One view of the workspace panel. A slot may have members of its own. */
interface Slot {
  id: string;
  type: string;
  name?: string;
  icon?: string;
  /** Builds the view, once. */
  render?(parent: HTMLElement): void;
  activate?(): void;
  deactivate?(): void;
  /** These two belong to the manager. */
  state?: 'idle' | 'active' | 'suspended';
  node?: HTMLElement | undefined;
}

interface SlotManager {
  init(container?: HTMLElement | null): void;
  register(slot: Slot): void;
  get(id: string): Slot | null;
  activate(id: string): void;
  setTabFilter(agentId?: unknown): void;
}

interface ProducedFile {
  name: string;
  path: string;
  size?: number;
  /** The extension with its dot. */
  type?: string;
  createdAt?: unknown;
}

interface FileChange {
  line: number;
  type: 'added' | 'removed' | 'modified';
  oldText?: string;
  newText?: string;
}

interface PageNamespace {
  IS_DESKTOP?: boolean;
  /** Where the panel goes when the page has no place for it. */
  deskView?: HTMLElement;
  SlotManager?: SlotManager;
}

declare const _D: PageNamespace;
declare const SlotManager: SlotManager;
declare const Workspace: { getActive?(): { path?: string } | null } | undefined;

type KnownMembers = Pick<
  import('../../bridge/desktop').VqrDesktop,
  'reportBrowserWebview' | 'takeScreenshot' | 'revealPath'
>;

/** Older programs may lack what this one has. The members named here are asked for, and no program has them so far. */
interface PageDesktop extends Partial<KnownMembers> {
  execShell?(command: string): Promise<{ stdout?: string; stderr?: string }>;
  readFile?(path: string): Promise<string>;
  writeFile?(path: string, text: string): Promise<unknown>;
  listFiles?(
    folder: string,
  ): Promise<{ name: string; path: string; size: number; ext: string; mtime: unknown }[]>;
}
