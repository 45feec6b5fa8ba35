// The tool that reads the clipboard or puts a text on it.
import { clipboard } from 'electron';
import { readClipboard, writeClipboard } from '../gui/free-clipboard';
import { defineTool } from './tool-sdk';

/**
 * Reads the clipboard when no text is given and otherwise writes the text. On both paths a failed
 * text access becomes null and is reported as a busy clipboard, which keeps it apart from an empty
 * one. A write is judged by the text that is read back, while a read also looks for a picture.
 */
const UNREADABLE =
  '【剪贴板被占用，读取失败】另一个程序正占着剪贴板，里面有文字但读不出来。**这不代表剪贴板是空的** —— 过一会儿再读；持续读不到，就先关掉远程控制软件、剪贴板管理器的剪贴板同步。';
const BUSY =
  '【剪贴板被占用，写入失败】常见原因：远程控制软件（TeamViewer/AnyDesk/向日葵）、输入法、剪贴板管理器长期占用。**建议改用 workspace_type 直接打字**（不经过剪贴板）；或先关掉那些软件的剪贴板同步再重试。';

const WRITTEN = '【已回读确认】剪贴板内容就是你写入的文字。可以直接 Ctrl+V 粘贴，不用截图确认。';
const REPLACED =
  '【回读不一致】写入后读回来的内容不同（可能被其他程序抢了剪贴板）。建议重写一次；若持续不一致，改用 workspace_type 直接打字（不经过剪贴板）。';

export default defineTool({
  name: 'workspace_clipboard',
  description: 'Read from or write to the system clipboard (text and images).',
  risk: 'write',
  timeoutMs: 60_000,
  concurrencySafe: false,
  parameters: {
    type: 'object',
    properties: {
      text: {
        type: 'string',
        description: 'Text to write into the clipboard. Omit this parameter to read the clipboard instead.',
      },
    },
  },
  // An empty string counts as a text and is written; only a missing or null `text` leads to
  // reading.
  run: ({ text }) => (text == null ? read() : write(text)),
});

async function write(text: string) {
  const readback = await writeClipboard(text).catch(() => null);
  if (readback === null) return { set: false, text, ...busy(BUSY) };
  // A mismatch still returns `success: true`; `effect_verified` and the hint carry the difference.
  const verified = readback === text;
  return {
    success: true,
    set: true,
    text,
    readback,
    effect_verified: verified,
    effect_method: 'clipboard-readback',
    hint: verified ? WRITTEN : REPLACED,
  };
}

const busy = (hint: string) => ({
  success: false,
  error_code: 'CLIPBOARD_BUSY',
  effect_verified: null,
  effect_method: 'none',
  hint,
});

async function read() {
  const text = await readClipboard().catch(() => null);
  // Only null ends the read here. An empty text goes on, because the clipboard may hold just a
  // picture.
  if (text === null) return busy(UNREADABLE);
  const image = await readImage();
  // An empty text and a missing picture both drop out in the filter, so an empty list means that
  // neither was found.
  const parts = [text && `文字 ${text.length} 字符`, image && '图片'].filter(Boolean);
  const hint = parts.length
    ? `【已读取】剪贴板当前有${parts.join('')}。`
    : '【剪贴板是空的】没有文字也没有图片。若要粘贴内容，先用 workspace_clipboard({text:"..."}) 写入。';
  return { success: true, text, image, hint };
}

/** As a data address. */
async function readImage(): Promise<string | null> {
  const type = 'image/png';
  const item = (await clipboard.read()).find(({ types }) => types.includes(type));
  const picture = (await item?.getType(type)) as Blob | undefined;
  // This covers both a clipboard without a PNG and a PNG of zero bytes.
  if (!picture?.size) return null;
  return `data:${type};base64,${Buffer.from(await picture.arrayBuffer()).toString('base64')}`;
}
