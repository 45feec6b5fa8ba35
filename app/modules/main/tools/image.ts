// The tool that shows the vision model a picture from a file or from the web.
import { abortable } from '../../../common/heartbeat';
import { MAX_PICTURE_BYTES, pictureForModel, readPicture, tooLarge } from '../media/picture-for-model';
import { placeForReading } from '../permissions/resolve-write-path';
import { defineTool } from './tool-sdk';

const SILENCE_MS = 15_000;

export default defineTool({
  name: 'image',
  description: [
    '把一张图片（本地文件或网址）交给**视觉模型看**——它能理解画面内容、读版式、认物体场景。同时返回图片尺寸。',
    '【何时用】需要看懂一张图：它是什么图、画了什么、版式对不对、截图是否符合预期——凡是要模型自己判断画面的时候。',
    '【不要用】只想要图里的文字（用 ocr，更省也更准）；要生成新图片。',
    '【返回】图片本身（交给视觉模型）和尺寸信息。path 和 url 必须给一个。',
  ].join('\n'),
  risk: 'safe',
  timeoutMs: 30_000,
  concurrencySafe: true,
  parameters: {
    type: 'object',
    properties: {
      path: { type: 'string', description: '要看的图片**本地路径**（png/jpg/gif/webp）；与 url 二选一' },
      url: {
        type: 'string',
        description: '要看的图片**网址**（以 http:// 或 https:// 开头）；与 path 二选一',
      },
    },
    required: [],
  },
  async run({ path, url }, ctx) {
    if (url) {
      const bytes = await abortable(ctx, ending => download(new URL(url), ending, ctx?.workspaceDir));
      const picture = await pictureForModel(bytes, url, ctx?.workspaceDir);
      return { success: true, ...picture, size: bytes.length };
    }
    if (!path) throw new Error('缺少 path 或 url 参数');
    const place = placeForReading(path, {}, ctx?.workspaceDir);
    const bytes = await readPicture(place);
    const picture = await pictureForModel(bytes, place);
    return { success: true, ...picture, size: bytes.length, ...(await sizeOf(bytes)) };
  },
});

/** As the file has it, however it is shown. */
async function sizeOf(bytes: Buffer): Promise<{ width: number; height: number }> {
  try {
    const { default: sharp } = await import('sharp');
    const { width, height } = await sharp(bytes).metadata();
    return { width, height };
  } catch {
    return { width: 0, height: 0 };
  }
}

async function download(address: URL, ending: AbortController, folder?: string): Promise<Buffer> {
  if (!/^https?:$/.test(address.protocol)) throw new Error(`只支持 http 和 https 网址：${address.protocol}`);
  const silence = setTimeout(() => ending.abort(new Error('图片下载超时（15 秒没有收到数据）')), SILENCE_MS);
  try {
    const response = await fetch(address, { signal: ending.signal });
    if (!response.ok) throw new Error(`图片下载失败：服务器返回 HTTP ${response.status}`);
    const pieces: Uint8Array[] = [];
    let size = 0;
    for await (const piece of response.body ?? []) {
      silence.refresh();
      size += piece.length;
      if (size > MAX_PICTURE_BYTES) throw tooLarge(address.href, folder);
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  } finally {
    clearTimeout(silence);
  }
}
