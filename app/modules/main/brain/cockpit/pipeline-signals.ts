// How far the day's work got, read from what each step leaves behind.
import { readdirSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { GateVerdict, PipelineSignals } from '../../../../channels/cockpit';
import { attempt } from '../../../../common/attempt';
import { isRecord } from '../../../../common/is-record';
import { localDate } from '../../../../common/logger';
import { gitFolder } from '../git/repository';
import { knownPaths } from '../kit';
import { changedAt, changeLog, memoryFiles, planFile } from './day-files';
import type { ProjectGit } from './project-git';

/** Of the last commit that the gate looked at. */
export function gateVerdict(root: string): GateVerdict | undefined {
  const text = attempt(() => readFileSync(join(gitFolder(root), 'vqr-gate-last.txt'), 'utf8').trim());
  if (text === undefined) return undefined;
  const told: unknown = attempt(() => JSON.parse(text));
  if (!isRecord(told)) {
    // Older gates wrote a plain text.
    const reasons = [text.slice(0, 80)];
    return { pass: text.includes('PASS'), score: null, total: null, reasons, time: null };
  }
  const { verdict, score, total, reasons, time } = told;
  return { pass: verdict === 'PASS', score, total, reasons: Array.isArray(reasons) ? reasons : [], time };
}

export async function pipelineSignals(
  root: string,
  day: string,
  git: ProjectGit,
  gate: GateVerdict | undefined,
): Promise<PipelineSignals> {
  const log = attempt(() => readFileSync(changeLog(root, day), 'utf8'), '');
  const { lastCommit, unpushed } = git;
  // The date as the committer's clock had it.
  const committed = lastCommit?.date.slice(0, 10);
  return {
    day,
    voucher: changedAt(planFile(root, day)) !== undefined,
    changelog: log.includes('改动文件清单') || log.includes('### 改动'),
    commit: committed === day || committed === new Date().toISOString().slice(0, 10),
    last_commit_msg: lastCommit?.subject || null,
    skills: attempt(() => readdirSync(knownPaths().skillsDir(root)), []).some(name => !name.startsWith('.')),
    quality: await isCommented(root, git),
    gate: gate?.pass,
    selfcheck: log.includes('自检结果摘要'),
    docs: log.includes('接口契约'),
    memory: memoryFiles(root).some(file => localDate('-', changedAt(file)) === day),
    deploy: unpushed === undefined ? undefined : unpushed === 0,
  };
}

/** The project's discipline asks for comments with this mark: half of the changed files should have one. */
const MARK = '🍞';
const LOOKED_AT = 10;

async function isCommented(root: string, { changes }: ProjectGit): Promise<boolean | null> {
  if (!changes) return null;
  const paths = changes
    .filter(({ code, path }) => code !== '??' && /\.(?:js|cjs|css)$/.test(path))
    .slice(0, LOOKED_AT)
    .map(({ path }) => path);
  const texts = await Promise.all(paths.map(path => readFile(join(root, path), 'utf8').catch(() => '')));
  return texts.filter(text => text.includes(MARK)).length >= paths.length / 2;
}
