// What is known of a download besides its bytes: which file they are part of, whether they are all there, and what its
// maker says that they are. Noted in a small file beside it.
import { createHash } from 'node:crypto';
import { createReadStream, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { pipeline } from 'node:stream/promises';
import { attempt } from '../../../common/attempt';
import { CHECKSUM_LISTS, CHECKSUMS } from '../../../settings';
import { fileSize } from '../files/file-kind';
import { renameWhenFree } from '../files/rename';

interface DownloadRecord {
  /** Size of the whole file; 0 when the server didn't tell. */
  total?: number;
  /** Names the file that it is, or is part of. */
  content?: string;
  /** Of a whole one: when it was finished. */
  t?: number;
}

const MEGABYTE = 1024 * 1024;
/** Less is fetched again from the first byte. */
const WORTH_RESUMING = MEGABYTE;
/** How much of a download may wait in memory for the disk. */
export const FLUSHED_AT = 64 * MEGABYTE;

const recordFile = (file: string) => `${file}.meta`;

const readDownloadRecord = (file: string): DownloadRecord =>
  attempt(() => JSON.parse(readFileSync(recordFile(file), 'utf8')) as DownloadRecord | null) ?? {};

/** A record that can't be written is missed only by checks that a download can do without. */
const note = (file: string, record: DownloadRecord) =>
  attempt(() => writeFileSync(recordFile(file), JSON.stringify(record)));

export const noteBeginning = (file: string, record: { content?: string; total: number }) =>
  note(file, record);
export const noteWhole = (file: string, content?: string) =>
  note(file, { content, total: fileSize(file), t: Date.now() });
/** Whether a file that is there has come from here. */
export const isDownload = (file: string) => existsSync(recordFile(file));
export const recordedTotal = (file: string) => readDownloadRecord(file).total;

const remove = (path: string) => rm(path, { force: true }).catch(() => {});

/** With what is kept beside it. */
export async function removeDownload(file: string): Promise<void> {
  for (const part of [file, besideOf(file)]) await Promise.all([part, recordFile(part)].map(remove));
}

/** Whether the file was finished and hasn't changed since. One that has grown is no download any more: it goes. */
export async function isWholeDownload(file: string, wanted?: string): Promise<boolean> {
  const { total, t, content } = readDownloadRecord(file);
  const size = fileSize(file);
  if (!t || !total || size === undefined || (content && content !== wanted)) return false;
  if (size > total) await removeDownload(file);
  return size === total;
}

const besideOf = (file: string) => `${file}.other`;
const isWorthKeeping = (file: string) => (fileSize(file) ?? 0) > WORTH_RESUMING;

/** Whether the file has come from here as another one. */
export const isOfOther = (file: string, content?: string) => {
  const known = readDownloadRecord(file).content;
  return known !== undefined && known !== content;
};

/** Where content is fetched to. What has come of another file keeps its place until this one is whole. */
export const partOf = (file: string, content?: string) =>
  isWorthKeeping(file) && isOfOther(file, content) ? besideOf(file) : file;

/** Puts a whole part into the file's place. A record without its file is none, so it goes first. */
export async function placePart(part: string, file: string): Promise<void> {
  if (part === file) return;
  await Promise.all([file, recordFile(file)].map(remove));
  await renameWhenFree(recordFile(part), recordFile(file)).catch(() => {});
  await renameWhenFree(part, file);
}

/** How much of a part needn't be fetched again. */
export function resumePoint(part: string, content?: string): number {
  const size = fileSize(part) ?? 0;
  const sure = size > 0 && hasSeenRestart(part) ? size - 2 * FLUSHED_AT : size;
  return sure <= WORTH_RESUMING || isOfOther(part, content) ? 0 : sure;
}

/** In a power cut, a file can lose its last bytes and keep its size. */
const hasSeenRestart = (file: string) => statSync(file).mtimeMs < Date.now() - uptime() * 1000;

const pathOf = (url: string) => url.replace(/[?#].*/s, '');
const findByEnd = (table: Record<string, string>, url: string) =>
  Object.entries(table).find(([end]) => pathOf(url).endsWith(`/${end}`));

/** As the maker publishes it; most have none. */
export const checksumOf = (url: string): string | undefined => findByEnd(CHECKSUMS, url)?.[1];

/** The address of the maker's list in which the file's checksum stands. */
export const checksumListOf = (url: string): string | undefined => findByEnd(CHECKSUM_LISTS, url)?.[1];

/** Names what an address leads to: the same file may stand at several. */
export const contentOf = (url: string) =>
  checksumOf(url) ?? findByEnd(CHECKSUM_LISTS, url)?.[0] ?? pathOf(url).split('/').at(-1);

/** Whether a file is what its maker publishes at an address; no answer without a checksum. */
export async function fitsChecksum(
  file: string,
  url: string,
  expected = checksumOf(url),
): Promise<boolean | undefined> {
  if (!expected) return undefined;
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex') === expected;
}
