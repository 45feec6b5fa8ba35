// The first content of the brain's files, and the plugs that lead other coding agents to the brain. A file gets its
// template once; what the user makes of it stays.
import { templateText } from './template-text';

export { ASSERTIONS_README_TPL } from './brain-templates-assertions';

/** Plugs of a lower version are reported as stale: raise it with every change to their texts. */
export const PLUG_VERSION = 'v2';

type PlugText = (label: string) => string;

const plugText =
  (name: string): PlugText =>
  label =>
    templateText(name)
      .replace('{version}', PLUG_VERSION)
      .replace('{label}', () => label);

export const PLUG_TPL = plugText('plug/plug.md');
/** Names the file that holds the full plug. */
export const PLUG_TPL_POINTER = plugText('plug/pointer.md');

/** The hosts that read AGENTS.md, some of them CLAUDE.md as well. */
const READS_AGENTS_MD = ['codex', 'zid', 'codebuddy', 'workbuddy', 'generic'];

/**
 * The plug for an instruction file. Beside a host that reads AGENTS.md, CLAUDE.md only points there, or the host would
 * get the whole text twice.
 */
export function pickPlugTpl(
  plugPath: string,
  detected: readonly ({ id?: string } | null | undefined)[] | null | undefined,
  label: string,
  fullTpl: PlugText,
  ptrTpl: PlugText,
): string {
  const hasFullPlug = detected?.some(host => READS_AGENTS_MD.includes(host?.id ?? ''));
  return /[\\/]CLAUDE\.md$/i.test(plugPath) && hasFullPlug ? ptrTpl(label) : fullTpl(label);
}

export const BRAIN_JSON_TPL = (name: string) =>
  JSON.stringify(
    {
      name,
      version: 1,
      created_at: new Date().toISOString(),
      memory: {
        sop: [
          'AGENTS.md（或 CLAUDE.md）— 注入薄壳（开工第一步调 MCP）',
          '.vqr/preflight.md — 本项目改前预案',
          '.vqr/memory/L3-project.md — 项目长期记忆',
          '.vqr/memory/L4-rules.md — 项目级编程规则',
        ],
      },
    },
    null,
    2,
  );

export const LAYER_TPL = (title: string, description: string) =>
  `# ${title}\n\n> ${description}\n> 条目格式：每行一条，以 \`- \` 开头。\n\n`;

export const MEMORY_TPL = templateText('project/memory.md');
export const RULES_TPL = templateText('project/rules.md');
export const PREFLIGHT_TPL = templateText('project/preflight.md');
export const SELFCHECK_TPL = templateText('project/selfcheck.md');

/** By file name, in the order in which they are written. */
export const USER_GLOBAL_TPL = Object.fromEntries(
  ['G-rules.md', 'G-selfcheck.md', 'G-preflight.md', 'G-assertions.md', 'G-observations.md'].map(name => [
    name,
    templateText(`user/${name}`),
  ]),
);

export const OBSERVATIONS_TPL = templateText('documents/observations.md');
export const STRUCTURE_TPL = templateText('documents/structure.md');
export const CONTRACT_TPL = templateText('documents/contract.md');
