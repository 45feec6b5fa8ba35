// The brain files that take what the agent has learned: one for each layer and type of entry.
import { basename, join } from 'node:path';
import type * as brainPaths from '../../../../ai/tools/brain-paths';
import { messageOf } from '../../../common/error-text';
import { findKitModule } from '../brain/kit';
import { KIT_TOOLS } from './pipeline-store';

export const LAYERS = ['user', 'project'] as const;
export const TYPES = ['rule', 'assertion', 'preflight', 'selfcheck', 'observation'] as const;

export interface Failure {
  ok: false;
  error: string;
  /** The values that would do. */
  legal?: string;
  file?: string;
}

export interface Target {
  ok: true;
  file: string;
  title: string;
  note?: string;
}

type Paths = typeof brainPaths;
type ProjectType = Exclude<(typeof TYPES)[number], 'observation'>;

/** The keys under which the path module knows the user's files. */
const USER_KEY: Record<ProjectType, string> = {
  rule: 'rules',
  assertion: 'assertions',
  preflight: 'preflight',
  selfcheck: 'selfcheck',
};

const PROJECT_TARGETS: Record<ProjectType, { title: string; fileIn(paths: Paths, root: string): string }> = {
  rule: { title: '项目铁律（L4）', fileIn: (paths, root) => join(paths.memoryDir(root), 'L4-rules.md') },
  assertion: { title: '本项目断言', fileIn: (paths, root) => join(paths.assertionsDir(root), '项目断言.md') },
  preflight: { title: '本项目预案', fileIn: (paths, root) => paths.preflightFile(root) },
  selfcheck: { title: '本项目自检', fileIn: (paths, root) => paths.selfcheckFile(root) },
};

const POOL = {
  title: '观察池（全局唯一）',
  note: '观察池不分层：无论 layer 传什么，都写这一个池（晋级时 AI 再判断落哪层）',
};

const isOneOf = <Value extends string>(values: readonly Value[], value: string): value is Value =>
  (values as readonly string[]).includes(value);

export function resolveTarget(
  rootPath: string,
  userRoot: string | undefined,
  layer: string,
  type: string,
): Target | Failure {
  if (!isOneOf(LAYERS, layer)) {
    const legal = 'layer 只能是 user / project（user=跟人走/跨项目，project=跟项目走/只此项目）';
    return { ok: false, error: `未知层：「${layer}」`, legal };
  }
  if (!isOneOf(TYPES, type)) {
    const legal =
      'type 只能是 rule / assertion / preflight / selfcheck / observation（rule=规矩/assertion=机器能判的规矩/preflight=改前预案/selfcheck=自检项/observation=拿不准先记着）';
    return { ok: false, error: `未知沉淀类型：「${type}」`, legal };
  }
  const paths = findKitModule('brain-paths', KIT_TOOLS);
  if (!paths) return { ok: false, error: 'brain-paths 不可用（安装包不完整）' };
  try {
    if (type === 'observation') return { ok: true, file: paths.observationsFile(rootPath), ...POOL };
    if (layer === 'user') return userTarget(paths, userRoot, type);
    const { title, fileIn } = PROJECT_TARGETS[type];
    return { ok: true, file: fileIn(paths, rootPath), title };
  } catch (error) {
    return { ok: false, error: `路径解析失败：${messageOf(error)}` };
  }
}

function userTarget(paths: Paths, userRoot: string | undefined, type: ProjectType): Target | Failure {
  if (!userRoot) {
    const legal = '桌面端会解析 <userData>/brain；若在非桌面环境，需设 VQR_USER_BRAIN 环境变量';
    return { ok: false, error: '用户全局层目录不可用', legal };
  }
  const key = USER_KEY[type];
  const entry = paths.userGlobalFiles(userRoot).find(known => known.key === key);
  if (!entry) return { ok: false, error: `用户全局层没有这个落点：${type}（期望 key=${key}）` };
  return { ok: true, file: entry.file, title: entry.title || type };
}

/** Where an entry of each layer and type goes. */
export const listTargets = () =>
  LAYERS.flatMap(layer =>
    TYPES.map(type => {
      const target = resolveTarget('', '.', layer, type);
      return { layer, type, to: target.ok ? basename(target.file) : '', desc: target.ok ? target.title : '' };
    }),
  );
