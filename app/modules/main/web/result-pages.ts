// Cuts the hits out of the result pages of search engines.
import { between, closingOf, elements, openingOf, replaceAt, withoutTags } from './markup';

export interface Hit {
  title: string;
  url: string;
  snippet: string;
}

export type PageRule = 'headings' | 'blocks';

export const readHits = (page: string, rule: PageRule): Hit[] => RULES[rule](page).filter(hit => hit.title);

const RULES: Record<PageRule, (page: string) => Hit[]> = {
  /** Headings with links and, apart from them, as many summaries in the same order. */
  headings(page) {
    const summaries = [...elementsOf(page, 'span', /\sclass="c-abstract"/i)];
    return [...elementsOf(page, 'h3', /\sclass="t"/i)]
      .flatMap(heading => linkIn(heading.inner.replaceAll('\\"', '"')) ?? [])
      .map((link, position) => ({ ...link, snippet: clean(summaries[position]?.inner) }));
  },
  /** Each hit with its summary in a list item. */
  blocks(page) {
    const items = elements(page, /<li class="b_algo"/gi, closingOf('li'));
    return [...items].flatMap(({ inner }) => {
      const link = linkIn(inner);
      // Any tag that begins so.
      const [summary] = elements(inner, /<p/gi, closingOf('p'));
      return link ? { ...link, snippet: clean(summary?.inner) } : [];
    });
  },
};

const elementsOf = (markup: string, name: string, attribute: RegExp) =>
  elements(markup, openingOf(name), closingOf(name), tag => attribute.test(tag));

const HREF = /\shref="([^"]*)"/i;

function linkIn(markup: string): Omit<Hit, 'snippet'> | undefined {
  const [link] = elementsOf(markup, 'a', HREF);
  return link && { url: HREF.exec(link.tag)?.[1] ?? '', title: clean(link.inner) };
}

/** References to characters become spaces: they are not worth a table. */
function clean(markup = ''): string {
  const text = withoutTags(markup);
  return replaceAt(text, between(text, '&', ';', 1), ' ').trim();
}
