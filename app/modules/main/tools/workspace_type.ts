// The tool that types into the focused input and then reads what it holds, so that the model needs no picture of it.
import { endIfCancelled } from '../../../common/heartbeat';
import { sleep } from '../../../common/sleep';
import type { ToolContext } from '../../../common/tool-types';
import { buildHint, type Readback, readbackAndCompare } from '../gui/clipboard-readback';
import { tapKeys } from '../gui/input-library';
import { prepareWindow, WINDOW_PARAMETERS, windowFields } from '../gui/window-prepare';
import { injectTextHumanized } from '../gui/workspace_text_inject';
import rpa_uia from './rpa_uia';
import { defineTool } from './tool-sdk';

/** The keys of the read-back have other names here than those of the key tool. */
const _MOD_ALIAS = new Map([
  ['ctrl', 'control'],
  ['cmd', 'command'],
  ['win', 'command'],
  ['meta', 'command'],
  ['opt', 'alt'],
  ['esc', 'escape'],
]);

const LISTING_MS = 3000;

export default defineTool({
  name: 'workspace_type',
  description: 'Type text into the focused window via real keystrokes (Chinese-safe, no clipboard).',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      ...WINDOW_PARAMETERS,
      text: {
        type: 'string',
        description: '要输入的文本（中文安全；拟人化真键盘逐字输入，避免被识别为机器人）',
      },
    },
    required: ['text'],
  },
  async run({ text, ...target }, ctx) {
    const preparation = await prepareWindow(target);
    await injectTextHumanized(text, { ctx });

    const { hwnd, title } = preparation.window ?? { title: target.windowTitle };
    const inBox = title ? await readBox(text, title, hwnd) : undefined;
    // The user may be typing again: what the read-back selects, the next key would replace.
    endIfCancelled(ctx);
    const result = inBox ?? (await readbackAndCompare(text, { injectKeys: _injectKeys }));
    // What is typed next would replace a text that stays selected.
    if (!inBox && result.ok) _injectKeys('right');
    const copied = result.ok ? 'clipboard-readback' : 'none';
    return {
      success: true,
      typed: text,
      humanized: true,
      ...windowFields(preparation),
      effect_verified: result.matched,
      effect_method: inBox ? 'uia-readback' : copied,
      readback: result.readback,
      clipboard_restored: false,
      effect_skipped: result.skipped,
      hint: (inBox ? FOUND_IN_BOX : buildHint(result)) + preparation.hintSuffix,
      note: '文字已成功输入到焦点输入框，你本步的工作已完成（发送由后续步骤负责，与你无关）',
    };
  },
});

const FOUND_IN_BOX = '【已回读确认(UI元素)】输入框内容包含目标文本，本步已完成，**不要再截图验证**。';

/** The numbers of this listing are not for the model, who goes on with those that it has seen. */
const UNSEEN: Partial<ToolContext> = { isCancelled: () => true };

/** Looks for the text in the window's boxes, which leaves the clipboard alone. */
async function readBox(text: string, windowTitle: string, hwnd?: string): Promise<Readback | undefined> {
  if (!text) return undefined;
  const request = { windowTitle, maxCount: 60, includeFull: true, ...(hwnd && { hwnd }) };
  const listing = await Promise.race([rpa_uia.run(request, UNSEEN), sleep(LISTING_MS)]);
  const controls = Array.isArray(listing?.['controls']) ? listing['controls'] : [];
  const readback = controls
    .filter(control => control?.isInputBox)
    .map(({ value, name }) => String(value || name || ''))
    .find(content => content.includes(text));
  return readback === undefined ? undefined : { ok: true, readback, matched: true, skipped: '' };
}

/** Answers whether the keys were sent. */
export function _injectKeys(keys: string | string[]): boolean {
  try {
    const names = [keys].flat().map(key => String(key ?? '').toLowerCase());
    tapKeys(names.map(name => _MOD_ALIAS.get(name) ?? name));
    return true;
  } catch {
    return false;
  }
}
