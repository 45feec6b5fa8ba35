// Reads the brain's text files: Markdown in which an entry is a list line, and examples stand in comments.
import { attempt } from '../../../common/attempt';
import { findKitModule } from './kit';

export const withoutComments = (text: string): string => text.replace(/<!--[\s\S]*?-->/g, '');

export const countBullets = (text: string): number => text.match(/^- /gm)?.length ?? 0;

/** What somebody has written into a file, beside the headings that it came with. */
export function ownTextOf(text: string): { filled: boolean; preview: string } {
  const own = withoutComments(text)
    .replace(/^#.*\n?/gm, '')
    .trim();
  return { filled: own.length >= 4, preview: own.slice(0, 300) };
}

/** For the page, which shows no more of assertions than their number. */
export function countAssertions(text: string) {
  const parseLine = findKitModule('assertions-runner', ['base/ai/brain-kit'])?.parseLine;
  const lines = withoutComments(text).match(/^[^\S\n]*[-*+].*/gm) ?? [];
  return {
    readonly: true,
    items: lines.filter(line => attempt(() => parseLine?.(line))).length,
  };
}
