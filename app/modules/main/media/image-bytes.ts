// What the vision model accepts as a picture: the type is read from the bytes, and large pictures are made smaller
// before they leave the machine.
import type { Sharp } from 'sharp';

export const ACCEPTED_MIME: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
]);

/** Files that the tools read as pictures. */
export const IMAGE_EXTS = ['.jpg', '.jpeg', '.png', '.gif', '.webp'];

/** Formats that are recognised only to name them truthfully. */
export const REJECTED_MIME: ReadonlyMap<string, string> = new Map([
  ['image/bmp', 'BMP'],
  ['image/svg+xml', 'SVG'],
  ['image/tiff', 'TIFF'],
  ['image/heic', 'HEIC'],
]);

const ENC_MAX_PIXELS = 2_000_000;
const ENC_MAX_BYTES = 1024 * 1024;
/** Two pictures that pass unchanged still fit into one request together. */
const PASS_THROUGH_BYTES = ENC_MAX_BYTES / 2;
const ENC_QUALITIES = [85, 75, 60];

export interface ImagePayload {
  /** Without a data prefix and without white space. */
  base64: string;
  mime: string;
  sniffed: string;
  accepted: boolean;
  reason: string;
}

export interface EncodedImage {
  base64: string;
  mime: string;
  changed: boolean;
  width?: number;
  height?: number;
}

const SIGNATURES: { mime: string; minBytes: number; matches(bytes: Buffer): boolean }[] = [
  { mime: 'image/png', minBytes: 8, matches: bytes => hasText(bytes, 0, '\x89PNG') },
  { mime: 'image/jpeg', minBytes: 3, matches: bytes => hasText(bytes, 0, '\xff\xd8\xff') },
  { mime: 'image/gif', minBytes: 6, matches: bytes => hasText(bytes, 0, 'GIF') },
  {
    mime: 'image/webp',
    minBytes: 12,
    matches: bytes => hasText(bytes, 0, 'RIFF') && hasText(bytes, 8, 'WEBP'),
  },
  { mime: 'image/bmp', minBytes: 2, matches: bytes => hasText(bytes, 0, 'BM') },
  { mime: 'image/svg+xml', minBytes: 2, matches: looksLikeSvg },
];

const hasText = (bytes: Buffer, at: number, text: string) =>
  bytes.toString('latin1', at, at + text.length) === text;

function looksLikeSvg(bytes: Buffer): boolean {
  const start = bytes.toString('utf8', 0, 512).toLowerCase();
  return start.includes('<svg') || (start.includes('<?xml') && start.includes('svg'));
}

/** The type that the bytes show, or the empty text. */
export const sniffImageMime = (bytes: Buffer): string =>
  SIGNATURES.find(({ minBytes, matches }) => bytes.length >= minBytes && matches(bytes))?.mime ?? '';

/** Takes a data URL or bare base64 text; nothing when there are no bytes, or nothing says what they are. */
export function normalizeImagePayload(raw: unknown, declaredMime = ''): ImagePayload | null {
  if (typeof raw !== 'string') return null;
  const base64 = withoutDataPrefix(raw).replace(/\s+/g, '');
  const bytes = Buffer.from(base64, 'base64');
  if (bytes.length === 0) return null;
  const sniffed = sniffImageMime(bytes);
  const mime = sniffed || declaredMime.toLowerCase();
  if (!mime) return null;
  const accepted = ACCEPTED_MIME.has(sniffed);
  return { base64, mime, sniffed, accepted, reason: accepted ? '' : refusalOf(mime) };
}

/** Some callers wrap a data URL into another one. */
function withoutDataPrefix(raw: string): string {
  const marker = ';base64,';
  let text = raw.trim();
  for (let layer = 0; layer < 3 && text.startsWith('data:') && text.includes(marker); layer++) {
    text = text.slice(text.indexOf(marker) + marker.length).trim();
  }
  return text;
}

function refusalOf(mime: string): string {
  const name = REJECTED_MIME.get(mime);
  return name ? `格式 ${name} 模型不支持，需转成 PNG/JPEG` : '无法确认图片格式（文件头判不出）';
}

/** A picture that can't be made smaller is sent as it is: the cloud service makes the last check. */
export async function encodeForModel(bytes: Buffer, _declaredMime?: string): Promise<EncodedImage | null> {
  const mime = Buffer.isBuffer(bytes) ? sniffImageMime(bytes) : '';
  if (!ACCEPTED_MIME.has(mime)) return null;
  const unchanged = { base64: bytes.toString('base64'), mime, changed: false };
  try {
    // Loaded with the first picture; the machine may lack the library.
    const { default: sharp } = await import('sharp');
    // The size of the upright picture: a photo may lie on its side.
    const { autoOrient, hasAlpha } = await sharp(bytes).metadata();
    const { width, height } = autoOrient;
    if (bytes.length <= PASS_THROUGH_BYTES && width * height <= ENC_MAX_PIXELS) {
      return { ...unchanged, width, height };
    }
    const picture = fitted(sharp(bytes).autoOrient(), width, height);
    const { data, info } = await smallest(picture, hasAlpha ? 'webp' : 'jpeg');
    return {
      base64: data.toString('base64'),
      mime: `image/${info.format}`,
      changed: true,
      width: info.width,
      height: info.height,
    };
  } catch {
    return unchanged;
  }
}

function fitted(picture: Sharp, width: number, height: number): Sharp {
  if (width * height <= ENC_MAX_PIXELS) return picture;
  const scale = Math.sqrt(ENC_MAX_PIXELS / (width * height));
  const side = (length: number) => Math.max(1, Math.floor(length * scale));
  return picture.resize(side(width), side(height), { fit: 'inside', withoutEnlargement: true });
}

/** The first encoding that fits the budget, else the smallest. */
async function smallest(picture: Sharp, format: 'webp' | 'jpeg') {
  const encode = (quality: number) =>
    picture.clone().toFormat(format, { quality }).toBuffer({ resolveWithObject: true });
  let best = await encode(ENC_QUALITIES[0]!);
  for (const quality of ENC_QUALITIES.slice(1)) {
    if (best.data.length <= ENC_MAX_BYTES) break;
    const next = await encode(quality);
    if (next.data.length < best.data.length) best = next;
  }
  return best;
}
