// The recorder's windows, and the channels on which each may ask and listen: they show titles and names of other
// programs, so none gets more than it needs.
import type { PushChannels, RequestChannels } from './recorder';

interface Access {
  asks: readonly (keyof RequestChannels)[];
  hears: readonly (keyof PushChannels)[];
}

export const recorderPages = {
  panel: {
    asks: [
      'rpa-get-session',
      'rpa-get-code-version',
      'rpa-start-recording',
      'rpa-stop-recording',
      'rpa-test-run-session',
      'rpa-list-folders',
      'rpa-save-session',
      'rpa-cancel-session',
      'rpa-close-panel',
      'rpa-adhoc-step',
      'rpa-keycap-open',
      'rpa-edit-session-step',
      'rpa-delete-session-step',
      'rpa-move-session-step',
    ],
    hears: ['rpa-recording-event'],
  },
  'ctrl-menu': {
    asks: [
      'rpa-ctrl-menu-pick',
      'rpa-ctrl-menu-action',
      'rpa-ctrl-menu-anchoract',
      'rpa-ctrl-menu-waitact',
      'rpa-ctrl-menu-waitappear',
      'rpa-ctrl-menu-scrollcfg',
      'rpa-ctrl-menu-notifycfg',
    ],
    hears: ['rpa-ctrl-menu-key'],
  },
  'region-picker': {
    asks: ['rpa-region-picked', 'rpa-region-cancel'],
    hears: ['rpa-region-ctrl', 'rpa-region-freeze'],
  },
  highlight: { asks: [], hears: ['rpa-hl'] },
  countdown: { asks: [], hears: [] },
  input: { asks: ['rpa-input-submit', 'rpa-input-cancel'], hears: [] },
  keycap: { asks: ['rpa-keycap-submit', 'rpa-keycap-cancel'], hears: [] },
} as const satisfies Record<string, Access>;

export type RecorderPage = keyof typeof recorderPages;

/** What a page's script finds as `recorder`. */
export interface RecorderChannels<Page extends RecorderPage> {
  invoke<C extends (typeof recorderPages)[Page]['asks'][number]>(
    channel: C,
    ...args: Parameters<RequestChannels[C]>
  ): Promise<ReturnType<RequestChannels[C]>>;
  on<C extends (typeof recorderPages)[Page]['hears'][number]>(channel: C, listener: PushChannels[C]): void;
}

const PAGE = /(?:^|[\\/])renderer[\\/]recorder[\\/]([^\\/]*)/i;

/** Nothing when the path leads to no window of the recorder; no channels for one that isn't known. */
export function accessOf(path: string): Access | undefined {
  const page = path.match(PAGE)?.[1];
  if (page === undefined) return undefined;
  return Object.hasOwn(recorderPages, page) ? recorderPages[page as RecorderPage] : { asks: [], hears: [] };
}
