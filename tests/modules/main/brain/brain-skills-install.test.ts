import { existsSync, readdirSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { installSkills } from '../../../../app/modules/main/brain/brain-skills-install';
import { makeProject } from '../../../project';

type Steps = Parameters<typeof installSkills>[3];
let steps: Steps;
beforeEach(() => {
  steps = [];
});

function makeMasters() {
  const { root, write } = makeProject();
  write('one/SKILL.md', 'two/SKILL.md', 'three/scripts/run.js', 'note.txt');
  utimesSync(join(root, 'one/SKILL.md'), 1, 1);
  return root;
}

it("copies the masters into the product's own repository and to every agent that can take them", () => {
  const { root, write } = makeProject();
  write('VQR-AGENT-MEMORY.md', 'file');
  const host = join(makeProject().root, 'agent', 'skills');
  const hosts = [host, undefined, join(root, 'file', 'skills')].map(folder => ({ skillsDir: () => folder }));
  expect(installSkills(root, makeMasters(), hosts, steps)).toBe(6);
  expect(steps).toEqual([{ step: '技能分发（宿主全局目录）', ok: true, detail: '6 个技能母本' }]);
  expect(readdirSync(host).sort()).toEqual(['one', 'three', 'two']);
  expect(statSync(join(root, '.vqr/skills/one/SKILL.md')).mtimeMs).toBeGreaterThan(2000);
});

it('clears old copies out of other projects, and leaves files', () => {
  const { root, write } = makeProject();
  write('.vqr/skills/one/SKILL.md', '.vqr/skills/mine/SKILL.md', '.vqr/skills/note.txt');
  expect(installSkills(root, makeMasters(), [], steps)).toBe(0);
  expect(readdirSync(join(root, '.vqr/skills'))).toEqual(['note.txt']);
  expect(steps.map(({ step }) => step)).toEqual(['清理项目内技能副本', '技能分发']);
  expect(steps[0]!.detail).toMatch(/^2 个技能已移除/);
  expect(installSkills(root, join(root, 'gone'), [], steps)).toBe(0);
  expect(steps.at(-1)!.detail).toMatch(/^未找到脱壳母本目录/);
  expect(existsSync(join(root, '.vqr/skills'))).toBe(true);
});
