import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { expect, it, vi } from 'vitest';
import { takeAppId } from '../../app/start-up/system-shell';

it('the installed program sends notifications under the id of its shortcut', () => {
  const installer = readFileSync(join(import.meta.dirname, '..', '..', 'electron-builder.yml'), 'utf8');
  const take = vi.spyOn(app, 'setAppUserModelId');
  takeAppId();
  expect(take).not.toHaveBeenCalled();
  vi.spyOn(app, 'isPackaged', 'get').mockReturnValue(true);
  takeAppId();
  expect(take).toHaveBeenCalledExactlyOnceWith(/^appId: (.*)$/m.exec(installer)?.[1]);
});
