import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  addEntry,
  currentRemotes,
  guessType,
  humanizeUrl,
  readWhitelist,
  removeEntry,
  whitelistFile,
  writeWhitelist,
} from '../../../ai/tools/exfil-monitor';
import { readRecords } from '../../../ai/tools/json-lines';

let root: string;
const git = (...args: string[]) => execFileSync('git', ['-C', root, ...args], { stdio: 'ignore' });
const events = () =>
  readRecords(join(root, '.vqr', 'security-audit.jsonl')).map(({ kind, detail }) => `${kind} ${detail}`);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'project-'));
  git('init');
  git('remote', 'add', 'origin', 'https://me:secret@github.com/me/app.git');
});

const ORIGIN = { url: 'https://github.com/me/app.git' };

it('confirms the remotes, keeps what the user added, and reports each stranger once', () => {
  expect(readWhitelist(root)).toMatchObject({ status: 'draft', entries: [], remotes: {} });
  expect(addEntry(root, { name: 'backup', url: 'git@nas.lan:app.git' })).toMatchObject({ ok: true });
  expect(currentRemotes(root)).toEqual({ origin: ORIGIN });
  expect(writeWhitelist(root, { freeze: true })).toMatchObject({
    status: 'frozen',
    remotes: { origin: ORIGIN },
    entries: [
      { name: 'origin', ...ORIGIN, source: 'git_remote', type: 'code_host' },
      { name: 'backup', url: 'git@nas.lan:app.git', source: 'user_added', type: 'lan' },
    ],
  });
  git('remote', 'add', 'nas', 'git@nas.lan:app.git');
  git('remote', 'set-url', '--add', '--push', 'nas', 'git@nas.lan:app.git');
  git('remote', 'set-url', '--add', '--push', 'nas', 'https://elsewhere.example/app.git');
  currentRemotes(root);
  expect(currentRemotes(root)).toEqual({
    origin: ORIGIN,
    nas: { url: 'git@nas.lan:app.git' },
    'nas (2)': { url: 'https://elsewhere.example/app.git' },
  });
  expect(events()).toEqual([
    'whitelist_added 白名单添加地址：backup git@nas.lan:app.git',
    'remote_not_allowed 推送地址不在白名单里：nas (2) https://elsewhere.example/app.git',
  ]);
  expect(readFileSync(whitelistFile(root), 'utf8')).not.toContain('secret');
});

it('adds an address with its remote, refuses a name twice, and takes both out again', () => {
  writeWhitelist(root, { allowedCommands: ['git push'] });
  expect(addEntry(root, { name: 'mine', url: 'https://token@github.com/me/app.git' }).ok).toBe(true);
  expect(readWhitelist(root)).toMatchObject({ remotes: { origin: ORIGIN }, allowedCommands: ['git push'] });
  expect(addEntry(root, { name: 'mine', url: 'x' })).toMatchObject({ ok: false });
  expect(addEntry(root, { name: 'other' })).toMatchObject({ ok: false });
  expect(removeEntry(root, 'other')).toMatchObject({ ok: false });
  expect(removeEntry(root, 'mine').ok).toBe(true);
  expect(readWhitelist(root)).toMatchObject({ entries: [], remotes: {} });
});

it('leaves a damaged whitelist to the user', () => {
  mkdirSync(join(root, '.vqr'));
  writeFileSync(whitelistFile(root), '{"entries": [,');
  expect(() => addEntry(root, { name: 'a', url: 'b' })).toThrow();
  expect(currentRemotes(root)).toEqual({ origin: ORIGIN });
  expect(readFileSync(whitelistFile(root), 'utf8')).toBe('{"entries": [,');
});

it('tells whose place an address is', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  mkdirSync(join(home, '.ssh'));
  writeFileSync(
    join(home, '.ssh', 'config'),
    'Host work build\n  HostName 203.0.113.7\nHost hub\n HostName=github.com\n',
  );
  for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, home);
  const types = {
    '/srv/git/app.git': 'local',
    'D:\\backup\\app.git': 'local',
    'file:///srv/app.git': 'local',
    'ssh://git@192.168.1.5:2222/app.git': 'lan',
    '\\\\files.example\\share': 'unknown',
    'git@github.com:me/app.git': 'code_host',
    'hub:me/app.git': 'code_host',
    'build:app.git': 'own_server',
    'https://github.com.example/app.git': 'unknown',
    'https://github.com@example.org/app.git': 'unknown',
    'https://10.example.org/app.git': 'unknown',
    '': 'unknown',
  };
  expect(Object.fromEntries(Object.keys(types).map(url => [url, guessType(url).type]))).toEqual(types);
  expect(humanizeUrl('git@work:team/app.git')).toEqual({
    human: '自己的服务器 203.0.113.7 · team/app',
    kind: 'own_server',
    note: '通过 SSH 别名 work 连到 203.0.113.7',
    viaAlias: 'work',
    host: '203.0.113.7',
  });
});
