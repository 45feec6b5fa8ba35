// Where the pictures that the agent takes of the screen are kept.
import { mkdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { randomText } from '../../../common/random-text';
import { saveImage } from '../data/attachment-store';

export interface SavedScreenshot {
  /** Empty when the picture could be saved nowhere. */
  tempPath: string;
  attachmentId: string;
  attachmentSha: string;
  attachmentDeduped: boolean;
  attachmentDir: 'store' | 'outputDir' | 'fallback';
}

/** In the attachment store unless a folder is named, and in a temporary one where neither can be written. */
export async function saveScreenshot(png: Buffer, outputDir?: string | null): Promise<SavedScreenshot> {
  const outside = { attachmentId: '', attachmentSha: '', attachmentDeduped: false } as const;
  try {
    if (outputDir) {
      const tempPath = await writeInto(join(outputDir, 'screenshots'), png);
      return { tempPath, ...outside, attachmentDir: 'outputDir' };
    }
    const { path, attachmentId, sha256, deduped } = await saveImage(png, { mediaType: 'image/png' });
    return {
      tempPath: path,
      attachmentId,
      attachmentSha: sha256,
      attachmentDeduped: deduped,
      attachmentDir: 'store',
    };
  } catch {
    const tempPath = await writeInto(join(tmpdir(), 'vqr_screenshots'), png).catch(() => '');
    return { tempPath, ...outside, attachmentDir: 'fallback' };
  }
}

async function writeInto(folder: string, png: Buffer): Promise<string> {
  await mkdir(folder, { recursive: true });
  const path = join(folder, `scr_${Date.now()}_${randomText(4)}.png`);
  await writeFile(path, png);
  return path;
}
