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
  /**
   * Headings with links and, apart from them, as many summaries in the same order. Most hits are in a box of their own,
   * which also names the address behind the link.
   */
  headings(page) {
    return page.split(/(?=<div class="result(?:-op)? c-container)/i).flatMap(box => {
      const summaries = [...elementsOf(box, 'span', /\sclass="(?:content-right_|c-abstract)/i)];
      const address = /^<div class="result c-container[^>]*\smu="([^"]+)"/i.exec(box)?.[1];
      return [...elementsOf(box, 'h3', /\sclass="(?:[^"]*\s)?t[\s"]/i)]
        .flatMap(heading => linkIn(heading.inner.replaceAll('\\"', '"')) ?? [])
        .map(({ url, title }, position) => ({
          title,
          url: (position === 0 && address && addressIn(address)) || url,
          snippet: clean(summaries[position]?.inner),
        }));
    });
  },
  /** Each hit with its summary in a list item. */
  blocks(page) {
    const items = elements(page, /<li class="b_algo"/gi, closingOf('li'));
    return [...items].flatMap(({ inner }) => {
      // A link of the site may stand before that of the page.
      const [heading] = elements(inner, openingOf('h2'), closingOf('h2'));
      const link = linkIn(heading?.inner ?? '') ?? linkIn(inner);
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
  return link && { url: addressIn(HREF.exec(link.tag)?.[1] ?? ''), title: clean(link.inner) };
}

/** Some links lead over the search engine, which would ask for a browser: they hold the page's own address. */
function addressIn(written: string): string {
  const url = written.replaceAll('&amp;', '&');
  const packed = /^https:\/\/\w+\.bing\.com\/ck\/a\?(?:.*&)?u=a1([\w-]+)/.exec(url)?.[1];
  const target = Buffer.from(packed ?? '', 'base64url').toString();
  return /^https?:/.test(target) ? target : url;
}

/** References to characters become spaces: they are not worth a table. */
function clean(markup = ''): string {
  const text = withoutTags(markup);
  return replaceAt(text, between(text, '&', ';', 1), ' ').trim();
}
