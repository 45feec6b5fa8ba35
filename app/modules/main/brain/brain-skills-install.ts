// Hands the brain's skills out to the product's own repository and to the coding agents of the machine. Other projects
// get theirs from the cloud service: copies of earlier versions are cleared away there.
// Nothing in the program calls it yet.
import { copyFileSync, existsSync, mkdirSync, readdirSync, rmdirSync, rmSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt';
import { isFolder } from '../files/file-kind';
import { makeFolder } from '../files/make-folder';
import { knownPaths } from './kit';

/** What earlier versions copied into projects. */
export const LEGACY_VQR_SKILLS = ['vqr-pipeline', 'vqr-coding-discipline', 'vqr-self-check', 'vqr-changelog'];

interface Step {
  step: string;
  ok: true;
  detail: string;
}

interface Host {
  /** Where the agent keeps its skills for all projects. */
  skillsDir(): string | undefined;
}

/** Answers how many folders were copied, and adds to the steps what was done. */
export function installSkills(root: string, masters: string, hosts: Host[], steps: Step[]): number {
  const note = (step: string, detail: string) => steps.push({ step, ok: true, detail });
  if (!existsSync(masters)) {
    note('技能分发', '未找到脱壳母本目录（resources/brain-masters 缺失），跳过');
    return 0;
  }
  const projectDir = knownPaths().skillsDir(root);
  if (!existsSync(join(root, 'VQR-AGENT-MEMORY.md'))) {
    const cleared = attempt(() => clearCopies(projectDir), 0);
    if (cleared > 0) {
      const detail = `${cleared} 个技能已移除（技能改由云端 MCP 下发，不再随项目分发）`;
      note('清理项目内技能副本', detail);
    }
    note('技能分发', '技能改为云端 MCP 下发（本机不留副本，核心资产不上用户机器）');
    return 0;
  }
  const hostDirs = hosts.map(host => host.skillsDir()).filter(folder => folder !== undefined);
  for (const folder of hostDirs) attempt(() => makeFolder(folder));
  const reachable = hostDirs.filter(isFolder);
  const skills = foldersIn(masters);
  for (const target of [projectDir, ...reachable]) {
    for (const skill of skills) copyDir(join(masters, skill), join(target, skill));
  }
  const count = skills.length * (1 + reachable.length);
  note('技能分发（宿主全局目录）', `${count} 个技能母本`);
  return count;
}

const foldersIn = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isDirectory())
    .map(({ name }) => name);

/** Files in the folder stay, and it with them. */
function clearCopies(folder: string): number {
  if (!existsSync(folder)) return 0;
  const copies = foldersIn(folder);
  for (const copy of copies) attempt(() => rmSync(join(folder, copy), { recursive: true }));
  attempt(() => rmdirSync(folder));
  return copies.length;
}

/** A copy counts as new: the commit gate compares its time with that of the project's plan. */
export function copyDir(source: string, target: string): void {
  mkdirSync(target, { recursive: true });
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    if (entry.isDirectory()) {
      copyDir(from, to);
      continue;
    }
    copyFileSync(from, to);
    const now = new Date();
    attempt(() => utimesSync(to, now, now));
  }
}
