// Archives as the portable runtimes come in: a zip, or a tar file under gzip, told apart by their first bytes.
import { createReadStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { crc32, createGunzip } from 'node:zlib';
import { messageOf } from '../../../common/error-text';
import { decodeOut } from '../files/decode-out';
import { beginningOf } from '../files/file-kind';
import { psLiteral } from '../processes/pwsh-resolver';
import { runChild } from '../processes/run-child';

const UNPACK_MS = 600_000;
const KEPT_OUTPUT = 4000;
const SHOWN_OUTPUT = 300;

const isGzip = async (file: string) => (await beginningOf(file, 2)).readUInt16BE() === 0x1f8b;

/** Reads an archive to its end: the unpacking of Windows PowerShell takes damaged content for good. */
export async function isWholeArchive(file: string): Promise<boolean> {
  const intoNothing = new Writable({ write: (_piece, _encoding, done) => done() });
  if (!(await isGzip(file))) return isWholeZip(file);
  return pipeline(createReadStream(file), createGunzip(), intoNothing).then(
    () => true,
    () => false,
  );
}

async function isWholeZip(file: string): Promise<boolean> {
  const { openPromise } = await import('yauzl');
  const zip = await openPromise(file, { lazyEntries: true });
  try {
    for await (const entry of zip.eachEntry()) {
      if (entry.fileName.endsWith('/')) continue;
      let checksum = 0;
      for await (const piece of await zip.openReadStreamPromise(entry)) {
        checksum = crc32(piece as Buffer, checksum);
      }
      if (checksum !== entry.crc32) return false;
    }
    return true;
  } finally {
    zip.close();
  }
}

/**
 * The system's own, by its path: neither PATH nor a command interpreter has a say in it. It knows only letters of the
 * system's code page, so it is told of no folder, which may bear the user's name.
 */
const tar = () => join(process.env['SystemRoot'] || 'C:\\Windows', 'System32', 'tar.exe');

/** PowerShell's own command takes brackets in a path for a pattern, and its progress bar for minutes of work. */
const extractZip = (zip: string, folder: string) => [
  'powershell',
  '-NoProfile',
  '-Command',
  'Add-Type -AssemblyName System.IO.Compression.FileSystem; ' +
    `[IO.Compression.ZipFile]::ExtractToDirectory(${psLiteral(zip)}, ${psLiteral(folder)})`,
];

/** Answers what went wrong; nothing when all is there. */
export async function unpack(archive: string, folder: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const [command, ...args] = (await isGzip(archive))
    ? [tar(), '-xzf', relative(folder, archive)]
    : extractZip(archive, folder);
  let output = '';
  const { code, exceeded, error } = await runChild(command!, args, {
    cwd: folder,
    timeoutMs: UNPACK_MS,
    maxBytes: 0,
    onData(piece) {
      output = (output + decodeOut(piece)).slice(-KEPT_OUTPUT);
    },
  });
  if (exceeded) return '解压超时';
  if (error) return messageOf(error);
  if (code === 0) return '';
  const said = output.slice(-SHOWN_OUTPUT).trim();
  return `解压退出码 ${code}${said && `：${said}`}`;
}
