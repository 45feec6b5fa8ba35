import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, ipcMain } from 'electron';
import { afterAll, expect, it, vi } from 'vitest';
import { registerUpdateChannels } from '../app/modules/main/ipc/update';
import { registerChannelGroups } from '../app/start-up/channel-groups';
import { load } from '../app/start-up/late-modules';
import { openMainWindow } from '../app/start-up/main-window';
import { answerStartUpData } from '../app/start-up/start-up-data';

const folder = join(import.meta.dirname, '..', 'app', 'channels');

/** The names in an area's contract, but for what the main process sends by itself. */
function channelsOf(file: string): string[] {
  const [fromPages] = readFileSync(join(folder, file), 'utf8').split('export interface PushChannels');
  const [, ...interfaces] = fromPages!.split(/export interface \w+Channels/);
  return interfaces.flatMap(text => [...text.matchAll(/^ {2}'?([\w:-]+)'?: \(/gm)].map(([, name]) => name!));
}

afterAll(() => load('brain/brain-alive').stop());

it('answers every channel but for those that wait for their feature', () => {
  const handle = vi.spyOn(ipcMain, 'handle');
  answerStartUpData();
  registerChannelGroups(openMainWindow('http://localhost:3456'), app.getPath('userData'));
  registerUpdateChannels();
  const answered = new Set([...handle.mock.calls.map(([channel]) => channel), ...ipcMain.eventNames()]);

  const unanswered = readdirSync(folder)
    .flatMap(channelsOf)
    .filter(channel => !answered.has(channel));
  // A channel that gets its handler leaves this list, and none joins it.
  const waiting = readFileSync(join(import.meta.dirname, 'unanswered-channels.txt'), 'utf8');
  expect(new Set(unanswered)).toEqual(new Set(waiting.trim().split(/\r?\n/)));
});
