// Says what a file is that a tool can't show, and how the agent gets at what is in it.
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { declaredEncoding } from '../files/decode-out';
import { psLiteral } from '../processes/pwsh-resolver';
import { ACCEPTED_MIME, sniffImageMime } from './image-bytes';

/** So many bytes at a file's beginning tell. */
export const HEAD_BYTES = 8192;

interface Kind {
  name: string;
  /** What to do with the file instead; it follows a "please". */
  way(file: string): string;
}

const toText = (file: string) =>
  `用 pwsh 读出文字：\`python -m markitdown ${psLiteral(file)}\`（提示没有 markitdown 就先 \`python -m pip install "markitdown[all]"\`）`;

/** Windows itself does it, without any package. */
const toPng = (picture: string, file: string) =>
  `用 ocr 读文字；要看画面就先用 pwsh 转成 PNG：\`Add-Type -AssemblyName System.Drawing; $p = [Drawing.Image]::FromFile(${psLiteral(file)}); ${picture}.Save(${psLiteral(`${file}.png`)}, 'Png')\``;

export const TEXT: Kind = { name: '文本文件', way: () => '用 read 读' };
export const LARGE_PICTURE: Kind = {
  name: '一张太大的图片（超过 64 MB）',
  way: file => toPng('[Drawing.Bitmap]::new($p, 1600, [int](1600 * $p.Height / $p.Width))', file),
};
const PDF: Kind = { name: '一份 PDF 文档', way: toText };
const PICTURE: Kind = { name: '一张图片', way: () => '用 image 看画面，或用 ocr 读文字' };
const UNKNOWN: Kind = { name: '二进制文件', way: () => '用 pwsh 交给认识这种格式的程序处理' };

/** By their first bytes, among which there is always a zero. */
const KINDS: readonly (readonly [beginning: RegExp, kind: Kind])[] = [
  [/^(?:BM|II\*\0|MM\0\*)/, { name: '一张 BMP 或 TIFF 图片', way: file => toPng('$p', file) }],
  [
    /^.{4}ftyp(?:he|mif1|msf1|avi[fs])/s,
    { name: '一张 HEIC 或 AVIF 图片', way: () => '让用户把它另存为 JPEG 或 PNG' },
  ],
  [/^PK\x03\x04/, { name: '一份 Office 文档（docx/xlsx/pptx）或 ZIP 压缩包', way: toText }],
  [
    /^\xd0\xcf\x11\xe0/,
    {
      name: '一份旧格式的 Office 文档（doc/xls/ppt）',
      way: () => '让用户用 Office 把它另存为 docx/xlsx/pptx',
    },
  ],
  [
    /^(?:ID3|\xff[\xe2-\xfb]|OggS|fLaC|RIFF.{4}(?:WAVE|AVI )|\x1aE\xdf\xa3|.{4}ftyp)/s,
    { name: '音频或视频', way: () => '用 video 的 probe 查看、screenshot 抽一帧来看，或用 transcribe 听写' },
  ],
];

/** Nothing when the bytes may be text. */
export function kindOfBinary(head: Buffer): Kind | undefined {
  const start = head.toString('latin1');
  if (/^\s*%PDF-/.test(start)) return PDF;
  if (ACCEPTED_MIME.has(sniffImageMime(head)) && head.includes(0)) return PICTURE;
  // Half the bytes of a text in UTF-16 are zeros.
  if (!head.includes(0) || declaredEncoding(head).encoding) return undefined;
  return KINDS.find(([beginning]) => beginning.test(start))?.[1] ?? (isLikeText(head) ? undefined : UNKNOWN);
}

/** After a crash, the end of a log may be zeros. Of what is compressed or encrypted, a tenth is such bytes. */
const isLikeText = (head: Buffer) => head.filter(isNoText).length < head.length / 20;
const isNoText = (byte: number) => byte < 8 || (byte > 13 && byte < 32 && byte !== 27);

/** `obstacle` says why the tool doesn't take what is at that path or address. A download would go into `folder`. */
export function refusalOf(kind: Kind, place: string, obstacle: string, folder?: string): Error {
  const found = `「${place}」是${kind.name}，${obstacle}——请`;
  if (!/^https?:/i.test(place)) return new Error(`${found}${kind.way(place)}。`);
  const { way, file } = downloadOf(place, folder);
  return new Error(`${found}先${way}，再${kind.way(file)}。`);
}

/** How the agent gets a file from the web, and where it then is. */
export function downloadOf(address: string, folder?: string): { way: string; file: string } {
  // No other file has this name, and Windows can hold it.
  const name = `${Date.now()}-${basename(new URL(address).pathname).replace(/[*:]/g, '_')}`;
  const file = join(folder || tmpdir(), name);
  const command = `Invoke-WebRequest -UseBasicParsing ${psLiteral(address)} -OutFile ${psLiteral(file)}`;
  return { way: `用 pwsh 下载：\`${command}\``, file };
}
