// The tool that reads the clipboard or puts a text on it.
import { clipboard } from 'electron';
import { withFreeClipboard } from '../gui/free-clipboard';
import { defineTool } from './tool-sdk';

const BUSY =
  '【剪贴板被占用，写入失败】常见原因：远程控制软件（TeamViewer/AnyDesk/向日葵）、输入法、剪贴板管理器长期占用。**建议改用 workspace_type 直接打字**（不经过剪贴板）；或先关掉那些软件的剪贴板同步再重试。';

const WRITTEN_HINTS = new Map([
  [true, '【已回读确认】剪贴板内容就是你写入的文字。可以直接 Ctrl+V 粘贴，不用截图确认。'],
  [
    false,
    '【回读不一致】写入后读回来的内容不同（可能被其他程序抢了剪贴板）。建议重写一次；若持续不一致，改用 workspace_type 直接打字（不经过剪贴板）。',
  ],
]);
const UNREADABLE = '【无法确认】写入成功但读不回来。若后续粘贴失败，改用 workspace_type 打字。';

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
  run: ({ text }) => (text == null ? read() : write(text)),
});

async function write(text: string) {
  try {
    await withFreeClipboard(() => clipboard.writeText(text));
  } catch {
    return {
      success: false,
      set: false,
      error_code: 'CLIPBOARD_BUSY',
      text,
      effect_verified: null,
      effect_method: 'none',
      hint: BUSY,
    };
  }
  const readback = await clipboard.readText().catch(() => undefined);
  const verified = readback === undefined ? null : readback === text;
  return {
    success: true,
    set: true,
    text,
    readback: readback ?? '',
    effect_verified: verified,
    effect_method: 'clipboard-readback',
    hint: verified === null ? UNREADABLE : WRITTEN_HINTS.get(verified),
  };
}

async function read() {
  const text = await clipboard.readText();
  const image = await readImage();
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
  if (!picture?.size) return null;
  return `data:${type};base64,${Buffer.from(await picture.arrayBuffer()).toString('base64')}`;
}
