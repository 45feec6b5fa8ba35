import { readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { expect, it, vi } from 'vitest';
import { plainFileStatus } from '../../app/modules/main/files/file-kind';
import { seeArchivesAsFiles, takeAppId } from '../../app/start-up/system-shell';

it('the installed program sends notifications under the id of its shortcut', () => {
  const installer = readFileSync(join(import.meta.dirname, '..', '..', 'electron-builder.yml'), 'utf8');
  const take = vi.spyOn(app, 'setAppUserModelId');
  takeAppId();
  expect(take).not.toHaveBeenCalled();
  vi.spyOn(app, 'isPackaged', 'get').mockReturnValue(true);
  takeAppId();
  expect(take).toHaveBeenCalledExactlyOnceWith(/^appId: (.*)$/m.exec(installer)?.[1]);
});

it('an archive of another program is a file like any other', async () => {
  const archive = join(tmpdir(), 'app.asar');
  writeFileSync(archive, '');
  const isFile = async () => (await plainFileStatus(archive)).isFile();
  expect(await isFile()).toBe(false);
  seeArchivesAsFiles();
  expect(await isFile()).toBe(true);
});
