import fs, { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { beforeEach, expect, it, vi } from 'vitest';
import type { HandlerDeps } from '../../../../app/modules/main/ipc/deps';
import { register } from '../../../../app/modules/main/ipc/skills-install';
import { skillsLibrary } from '../../../../app/modules/main/tool-hub/skills-library';
import { channels, request } from '../../../channels';

const log: string[] = [];
register({ channels, writeLog: (...entry: string[]) => log.push(entry.join(' ')) } as unknown as HandlerDeps);

const store = join(app.getPath('userData'), 'skills');
beforeEach(() => rmSync(store, { recursive: true, force: true }));

const install = (skillId: unknown, more = {}) =>
  request('vqr-skill-install', { skillId, skillMd: '# 做表', ...more });
const list = async () => ((await request('vqr-skill-list-my')) as { data: object[] }).data;

it('installs a skill where the agent finds it, replaces it and removes it', async () => {
  const filePath = join(store, 'my_sheet', 'SKILL.md');
  const document = '---\nname: 表格\ndescription: 做 表格\n---\n\n# 做表';
  const request1 = { name: '表格', description: '做\n  表格' };
  expect(await install('my sheet', request1)).toEqual({
    ok: true,
    data: { skillId: 'my_sheet', filePath, bytes: document.length },
  });
  expect(readFileSync(filePath, 'utf8')).toBe(document);
  expect(log).toEqual([`信息 SkillsInstall [SkillsInstall] 已安装 my_sheet → ${filePath}`]);
  expect(skillsLibrary()).toContainEqual(expect.objectContaining({ skill_id: 'my_sheet', name: '表格' }));
  const entry = { skill_id: 'my_sheet', version: '1.0.0', description: '做\n  表格', source: 'market' };
  expect(await list()).toMatchObject([{ ...entry, broken: false }]);

  const whole = '---\r\nname: 新\r\ndescription: 表\r\n---\r\n';
  await install('', { skill_id: 'my sheet', skillMd: `\uFEFF\n${whole}`, version: '2' });
  expect(skillsLibrary()).toContainEqual(expect.objectContaining({ skill_id: 'my_sheet', name: '新' }));
  expect(await request('vqr-skill-get', { skillId: 'my sheet' })).toEqual({
    ok: true,
    data: { skillId: 'my_sheet', content: whole },
  });
  expect(await list()).toMatchObject([{ name: 'my_sheet', version: '2' }]);
  rmSync(filePath);
  expect(await list()).toMatchObject([{ broken: true }]);
  expect(await request('vqr-skill-get', { skillId: 'my sheet' })).toEqual({
    ok: false,
    error: '技能未安装（本地无文件）',
  });
  expect(await request('vqr-skill-remove', { skillId: 'my sheet' })).toMatchObject({ ok: true });
  expect(await request('vqr-skill-remove', { skillId: 'never' })).toMatchObject({ ok: true });
  expect(await list()).toEqual([]);
});

it('gives front matter to a document that only begins with a rule', async () => {
  await install('ruled', { skillMd: '---\n# 做表', name: '表\n格' });
  expect(skillsLibrary()).toContainEqual(expect.objectContaining({ name: '表 格', body: '---\n# 做表' }));
  await request('vqr-skill-remove', { skillId: 'ruled' });
});

it('starts a new list when the old one is damaged', async () => {
  await install('a');
  writeFileSync(join(store, 'index.json'), '[1');
  expect(await list()).toEqual([]);
  await install('__proto__');
  expect(await list()).toMatchObject([{ skill_id: '__proto__' }]);
});

it('keeps the list when it can not be read for a moment', async () => {
  await install('a');
  vi.spyOn(fs, 'readFileSync').mockImplementationOnce(() => {
    throw new Error('EBUSY');
  });
  expect(await install('b')).toEqual({ ok: false, error: 'EBUSY' });
  expect(await list()).toMatchObject([{ skill_id: 'a' }]);
});

it.each([
  [' ', 'skillId 不能为空'],
  [undefined, 'skillId 不能为空'],
  ['..', '非法 skillId: ..'],
  ['...', '非法 skillId: ...'],
  ['Index.JSON', '非法 skillId: Index.JSON'],
])('refuses %j as a name', async (skillId, error) => {
  await install('a');
  expect(await install(skillId)).toEqual({ ok: false, error });
  expect(await request('vqr-skill-remove', { skillId })).toEqual({ ok: false, error });
  expect(await list()).toHaveLength(1);
});

it('refuses an empty document', async () => {
  expect(await install('a', { skillMd: ' \n' })).toEqual({ ok: false, error: '技能内容为空，无法安装' });
  expect(log.at(-1)).toBe('错误 SkillsInstall [SkillsInstall] 安装失败: 技能内容为空，无法安装');
});
