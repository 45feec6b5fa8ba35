import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import fs, {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { copyOverFile } from '../../../../app/modules/main/files/copy-file';
import {
  finishReplacing,
  overwriteFileSync,
  replaceFile,
  replaceFileSync,
  replaceFilesSync,
} from '../../../../app/modules/main/files/replace-file';
import { onLinux } from '../../../on-linux';

describe.each([
  ['replaceFile', replaceFile],
  ['replaceFileSync', async (...args: Parameters<typeof replaceFileSync>) => replaceFileSync(...args)],
])('%s', (_name, replace) => {
  const folder = mkdtempSync(join(tmpdir(), 'replace-'));

  onLinux('replaces the file behind a link, keeps its rights and leaves nothing beside it', async () => {
    const file = join(folder, 'a.txt');
    const link = join(folder, 'link');
    writeFileSync(file, 'old');
    chmodSync(file, 0o640);
    symlinkSync(file, link);
    await replace(link, '新的');
    expect(readFileSync(file, 'utf8')).toBe('新的');
    expect(statSync(file).mode & 0o777).toBe(0o640);
    expect(readdirSync(folder).sort()).toEqual(['a.txt', 'link']);
  });

  it('waits while another program holds the file open', async () => {
    const file = join(folder, 'held.txt');
    const held = Object.assign(new Error('in use'), { code: 'EPERM' });
    vi.spyOn(fs.promises, 'rename').mockRejectedValueOnce(held);
    vi.spyOn(fs, 'renameSync').mockImplementationOnce(() => {
      throw held;
    });
    await replace(file, 'new');
    vi.restoreAllMocks();
    expect(readFileSync(file, 'utf8')).toBe('new');
  });

  it('fails without a trace when the folder is missing', async () => {
    await expect(replace(join(folder, 'none', 'b.txt'), 'x')).rejects.toThrow(/ENOENT/);
  });
});

it('replaces files that belong together all or not at all', () => {
  const folder = mkdtempSync(join(tmpdir(), 'together-'));
  const paths = ['new.png', 'old.png', 'held.json'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(paths[1], 'old');
  // No file can take the place of a folder.
  mkdirSync(join(paths[2], 'x'), { recursive: true });
  expect(() => replaceFilesSync(paths.map(path => [path, 'new'] as const))).toThrow();
  expect(readdirSync(folder).sort()).toEqual(['held.json', 'old.png']);
  expect(readFileSync(paths[1], 'utf8')).toBe('old');
});

onLinux('finishes what a killed program had begun to replace', () => {
  const folder = mkdtempSync(join(tmpdir(), 'killed-'));
  const module = join(import.meta.dirname, '../../../../dist/app/modules/main/files/replace-file.js');
  const names = ['a.png', 'b.png', 'script.json'];
  const writer = `const fs = require('node:fs');
    const [, module, folder, moves] = process.argv;
    let moved = 0;
    const rename = fs.renameSync;
    fs.renameSync = (from, to) => {
      rename(from, to);
      if (++moved === Number(moves)) process.kill(process.pid, 'SIGKILL');
    };
    const files = ${JSON.stringify(names)}.map(name => [folder + '/' + name, 'new']);
    require(module).replaceFilesSync(files, { journal: folder + '/journal' });`;
  // The journal itself is moved into its place first.
  for (const moves of [1, 2, 3, 4]) {
    for (const name of names) writeFileSync(join(folder, name), 'old');
    spawnSync(process.execPath, ['-e', writer, module, folder, String(moves)]);
    finishReplacing(join(folder, 'journal'));
    expect(readdirSync(folder).sort()).toEqual(names);
    expect(names.map(name => readFileSync(join(folder, name), 'utf8'))).toEqual(['new', 'new', 'new']);
  }
});

describe('a file of the user', () => {
  const folder = mkdtempSync(join(tmpdir(), 'overwrite-'));
  const file = join(folder, `${'长'.repeat(80)}.txt`);
  afterEach(() => vi.restoreAllMocks());

  onLinux('holds the old text or the new one, at whatever step the program is killed', async () => {
    const module = join(import.meta.dirname, '../../../../dist/app/modules/main/files/replace-file.js');
    // Writes take four bytes at a time, and the program dies right after the step of the given number.
    const writer = `const fs = require('node:fs');
      const [, module, target, step] = process.argv;
      let steps = 0;
      for (const name of ['openSync', 'writeSync', 'ftruncateSync', 'fsyncSync', 'closeSync', 'renameSync']) {
        const call = fs[name];
        fs[name] = (...given) => {
          if (name === 'writeSync') given[3] = Math.min(4, given[3]);
          const result = call(...given);
          if (++steps === Number(step)) process.kill(process.pid, 'SIGKILL');
          return result;
        };
      }
      require(module).overwriteFileSync(target, 'new text');`;
    const another = join(folder, `other.txt.tmp-${process.ppid}-1767000000000-0a1b2c`);
    writeFileSync(another, 'being written by a program that runs');
    const killAt = async (step: number) => {
      const target = `${file}${step}`;
      writeFileSync(target, 'old');
      const child = spawn(process.execPath, ['-e', writer, module, target, String(step)]);
      const [, signal] = await once(child, 'close');
      return [signal, readFileSync(target, 'utf8')];
    };
    const steps = ['open', 'write', 'write', 'truncate', 'flush', 'close'];
    expect(await Promise.all([...steps, 'rename', 'end'].map((_, index) => killAt(index + 1)))).toEqual([
      ...steps.map(() => ['SIGKILL', 'old']),
      ['SIGKILL', 'new text'],
      [null, 'new text'],
    ]);

    overwriteFileSync(file, 'the next write into the folder removes what they left');
    expect(readdirSync(folder).filter(name => name.includes('.tmp-'))).toEqual([basename(another)]);
  });

  const write = fs.writeSync;
  const diskFull = (handle: number, bytes: unknown) => {
    write(handle, bytes as Uint8Array, 0, 2);
    throw new Error('disk full');
  };

  it('stays as it was when the disk takes no more', () => {
    writeFileSync(file, 'old');
    vi.spyOn(fs, 'writeSync').mockImplementationOnce(diskFull);
    expect(() => overwriteFileSync(file, 'newer')).toThrow('disk full');
    expect(readFileSync(file, 'utf8')).toBe('old');
  });

  it.each([
    ['EINVAL', 'newer'],
    ['EIO', 'old'],
  ])('after a flush that failed with %s holds the %s text', (code, text) => {
    writeFileSync(file, 'old');
    vi.spyOn(fs, 'fsyncSync').mockImplementationOnce(() => {
      throw Object.assign(new Error(code), { code });
    });
    const overwrite = () => overwriteFileSync(file, 'newer');
    if (text === 'old') expect(overwrite).toThrow(code);
    else overwrite();
    expect(readFileSync(file, 'utf8')).toBe(text);
  });

  it('is changed in place where no other file can take its place, and put back when that fails', () => {
    writeFileSync(file, 'old');
    const { ino } = statSync(file);
    vi.spyOn(fs, 'renameSync').mockImplementation(() => {
      throw Object.assign(new Error('in use'), { code: 'EPERM' });
    });
    overwriteFileSync(file, 'newer');
    expect(readFileSync(file, 'utf8')).toBe('newer');

    vi.spyOn(fs, 'writeSync').mockImplementationOnce(write).mockImplementationOnce(diskFull);
    expect(() => overwriteFileSync(file, 'third')).toThrow('disk full');
    expect([readFileSync(file, 'utf8'), statSync(file).ino]).toEqual(['newer', ino]);
  });

  it('keeps its text when a copy over it fails, also where no other file can take its place', async () => {
    const source = join(folder, 'source');
    writeFileSync(source, 'copied');
    writeFileSync(file, 'old');
    vi.spyOn(fs.promises, 'rename').mockRejectedValue(Object.assign(new Error('in use'), { code: 'EPERM' }));
    vi.spyOn(fs, 'writeSync').mockImplementationOnce(diskFull);
    await expect(copyOverFile(source, file)).rejects.toThrow('disk full');
    expect(readFileSync(file, 'utf8')).toBe('old');
    await copyOverFile(source, file);
    expect(readFileSync(file, 'utf8')).toBe('copied');
  });
});
