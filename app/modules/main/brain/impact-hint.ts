// Tells the model, with the result of a write or an edit, which code files depend on the file that it changed.

import { wayInside } from '../files/way-inside';
import { CODE_EXT, fileOf, findScanner, type ImpactItem, itemsOf, kindOf } from './impact-scanner';

const CACHE_MS = 60_000;
const MAX_NAMED = 8;

const cache = new Map<string, { at: number; hint: string }>();

/** The empty text when there is nothing to say, or no scanner to ask. */
export function buildHint(root: string, absPath: string): string {
  const workspace = root.trim();
  if (!workspace || !CODE_EXT.test(absPath)) return '';
  const file = wayInside(workspace, absPath)?.replaceAll('\\', '/');
  if (!file) return '';

  const key = `${workspace}|${file}`;
  const known = cache.get(key);
  if (known && Date.now() - known.at < CACHE_MS) return known.hint;
  try {
    const scanner = findScanner();
    if (!scanner) return '';
    const hint = wordHint(dependantsIn(scanner.ask(workspace, file, { depth: 1, maxItems: 500 })));
    cache.set(key, { at: Date.now(), hint });
    return hint;
  } catch {
    return '';
  }
}

/** The code files that require the changed one, each once; files that merely mention it don't count. */
function dependantsIn(answer: unknown): string[] {
  const files = itemsOf(answer).flatMap(item =>
    typeof item === 'object' && item && requires(item) ? [fileOf(item)] : [],
  );
  return [...new Set(files.filter(file => CODE_EXT.test(file)))];
}

function requires(item: ImpactItem): boolean {
  const links = Array.isArray(item.srcs) && item.srcs.length > 0 ? item.srcs : [kindOf(item)];
  return links.some(link => String(link).toLowerCase().includes('require'));
}

/** Begins with an empty line: it stands below the tool's own output. */
function wordHint(files: string[]): string {
  if (files.length === 0) return '';
  const lines = files.slice(0, MAX_NAMED).map(file => `  · ${file}`);
  const unnamed = files.length - MAX_NAMED;
  if (unnamed > 0) lines.push(`  …另有 ${unnamed} 个未列（用 \`pipeline_preflight\` 看全）`);
  const title = `📎 **这个文件被 ${files.length} 个代码文件依赖**（改接口/函数签名要对齐）：`;
  return `\n\n${title}\n${lines.join('\n')}`;
}

export interface Hinted {
  success: boolean;
  output?: string;
  impactHint?: string;
}

/** Adds the hint to the result of a successful change, in place. */
export function attach<R extends Hinted>(result: R, root: string, absPath: string): R {
  const hint = result.success ? buildHint(root, absPath) : '';
  if (!hint) return result;
  result.output = (result.output ?? '') + hint;
  result.impactHint = hint.trim();
  return result;
}
