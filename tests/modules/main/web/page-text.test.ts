/*
 * Checks how bytes become text and how result pages become hits. The first tests compare small
 * written pages with exact results. The random test then builds broken markup from PIECES and
 * holds readPage and readHits against PLAIN, so a rule that changes in the app has to change there
 * too. The last test repeats the same pieces to huge pages and limits the processor time.
 */
import { encode } from 'iconv-lite';
import { expect, it } from 'vitest';
import { readPage } from '../../../../app/modules/main/web/page-text';
import { readHits } from '../../../../app/modules/main/web/result-pages';

const read = (page: string | Buffer, type?: string) => readPage(Buffer.from(page), 1000, type);

// The bytes 0x93 and 0x94 are curly quotes in windows-1252 but control characters in strict
// ISO-8859-1, so that label must be read as the former. A byte 0xff can't occur in UTF-8: it costs
// one character and mustn't make the whole text count as GBK.
it.each([
  ['GBK without a name', encode('中文', 'gbk'), 'text/plain', '中文'],
  ['GBK by an older name', encode('中文', 'gbk'), 'text/plain; Charset = "GB2312"; x', '中文'],
  ['quotes of Windows', Buffer.of(0x93, 0x41, 0x94), 'text/plain; charset=iso-8859-1', '“A”'],
  ['what the server names wrongly', Buffer.from('中'), 'text/plain; charset=utf8mb4', '中'],
  ['UTF-8 with a broken character', Buffer.of(0x41, 0xff), 'text/plain; charset=utf-8', 'A\ufffd'],
])('decodes %s', (_name, body, type, text) => {
  // The size counts characters of the decoded text: the two of the first row, not their four bytes
  // in GBK.
  expect(readPage(body, 1000, type)).toMatchObject({ isHtml: false, title: '', text, size: text.length });
});

it('makes lines of blocks, and leaves out what is no content', () => {
  const page = `<HTML><title>一 &amp; 二
    </title><style>p {}</style><nav>menu</nav><header-note>kept</header-note>
    <p>one</p>  \r\n\r\n <p>two<br/>three</p><ul><li>a</li><li> b</li></ul>
    <!-- <p>hidden</p> -->&amp;lt;&nbsp;&copy;<noscript>off</noscript>`;
  // The title keeps its entities as written, while the text has them decoded. `&amp;lt;` is
  // decoded twice, down to `<`, and `&copy;` stays. `header-note` merely begins like a name that
  // is left out.
  expect(read(page)).toMatchObject({
    isHtml: true,
    title: '一 &amp; 二',
    text: '一 & 二\n\nkept\n\none\n\ntwo\nthree\n\na\nb\n\n< &copy;',
  });
});

it('makes one line of each row of a table, however its source is written', () => {
  const page = `<html><table><thead>
    <tr>
      <th></th>
      <th>Price</th>
    </tr></thead>
    <tbody>
    <tr><td><p>Tea</p><td>3 €<br>a
      cup</td></tr>
    <tr>
      <td>Milk</td> <td></td> <td>cold</td></tr>
    </table>
    <table><tr><td><ul><li>Home</li><li>News</li></ul></td><td><table><tr><td>a</td>
      <td>b</td></tr></table></td></tr>
    <tr><td><p>One.</p><p>Two.</p></td></tr>
    <tr><td>A post<br>of two lines</td></tr>
    <tr><td><pre>if a:
      b</pre></td></tr></table>`;
  // Empty cells keep their tabs, so that columns stay in place. Breaks inside a cell of an
  // ordinary row become spaces, but a row with a single cell, or with lists and tables in it,
  // keeps its lines.
  expect(read(page).text).toBe(
    '\tPrice\nTea\t3 € a cup\nMilk\t\tcold\n\nHome\nNews\n\na\tb\n\nOne.\n\nTwo.\n\nA post\nof two lines\nif a:\nb',
  );
});

it('reads the result pages of today', () => {
  // The target stands base64url-encoded behind `u=a1`, and the second hit below must come out as
  // that target.
  const packed = `https://www.bing.com/ck/a?!&amp;&amp;p=1&amp;u=a1${Buffer.from('https://b.example/?q=1').toString('base64url')}&amp;ntb=1`;
  const bing = `<li class="b_algo" data-id="1"><div><a class="tilk" href="https://a.example"><div>A site</div></a></div>
    <h2 class=""><a href="https://a.example/page?x=1&amp;y=2" h="ID=1">The <strong>page</strong></a></h2>
    <div class="b_caption"><p class="b_lineclamp2">About it</p></div></li>
    <li class="b_algo"><a class="tilk" href="${packed}"></a><h2><a href="${packed}">Other</a></h2></li>`;
  expect(readHits(bing, 'blocks')).toEqual([
    { title: 'The page', url: 'https://a.example/page?x=1&y=2', snippet: 'About it' },
    { title: 'Other', url: 'https://b.example/?q=1', snippet: '' },
  ]);
  // The address comes from `mu`, not from the link. The first box has no summary, and mustn't take
  // that of the second.
  const box = (title: string, summary: string) =>
    `<div class="result c-container new-pmd" id="1" mu="https://c.example/${title}"><h3 class="c-title t t tts-title">
      <a class="x" href="http://www.baidu.com/link?url=1">${title}</a></h3>${summary}</div>`;
  const baidu = box('one', '') + box('two', '<span class="content-right_8Zs40">Second</span>');
  expect(readHits(baidu, 'headings')).toEqual([
    { title: 'one', url: 'https://c.example/one', snippet: '' },
    { title: 'two', url: 'https://c.example/two', snippet: 'Second' },
  ]);
});

/** The same rules in the plainest form, which hostile pages would make slow. */
const PLAIN = {
  title: (page: string) => /<title(?=[\s/>])[^>]*>([^<]+)<\/title\s*>/i.exec(page)?.[1]?.trim() ?? '',
  text(page: string) {
    let text = page;
    // The names are removed one after another: in `<script><nav></script>x</nav>` the script goes
    // first and x stays, whereas nav first would take x along. An element without an end keeps its
    // content.
    for (const name of ['script', 'style', 'nav', 'footer', 'header', 'aside', 'noscript']) {
      text = text.replace(new RegExp(`<${name}(?=[\\s/>])[^>]*>[^]*?</${name}\\s*>`, 'gi'), '');
    }
    // Line breaks are made while the tags still stand. Entities come after the tags are gone, so a
    // decoded `<` can't begin one, and `&amp;` before `&lt;` turns `&amp;lt;` into `<`.
    return text
      .replace(/<!--.*?-->/gs, '')
      .replace(/(<\/(li|tr|dt|dd)>\s*)?<(li|tr|dt|dd|p)(?=[\s>])/gi, '\n<$3')
      .replace(/<br\s*\/?>/gi, '\n')
      .replace(/<\/(p|h[1-6]|title)\s*>/gi, '\n\n')
      .replace(/<\/(li|tr|div)>/gi, '\n')
      .replace(/<[^>]*>/g, '')
      .replaceAll('&amp;', '&')
      .replaceAll('&lt;', '<')
      .replace(/\n\s*\n\s*\n/g, '\n\n')
      .replace(/^[^\S\n]+|[^\S\n]+$/gm, '')
      .trim();
  },
  clean: (markup = '') =>
    markup
      .replace(/<[^>]*>/g, '')
      .replace(/&[^;]+;/g, ' ')
      .trim(),
  link(markup: string) {
    const link = /<a(?=[\s/>])[^>]*?\shref="([^">]*)"[^>]*>(.*?)<\/a\s*>/is.exec(markup);
    return link && { url: link[1], title: PLAIN.clean(link[2]) };
  },
  // Summaries are paired by position. Headings without a link drop out before the counting, those
  // with an empty title after it, so the latter use up a summary.
  headings(page: string) {
    const summaries = [...page.matchAll(/<span(?=[\s/>])[^>]*\sclass="c-abstract"[^>]*>(.*?)<\/span\s*>/gis)];
    return [...page.matchAll(/<h3(?=[\s/>])[^>]*\sclass="t"[^>]*>(.*?)<\/h3\s*>/gis)]
      .flatMap(([, heading]) => PLAIN.link(heading!.replaceAll('\\"', '"')) ?? [])
      .map((link, position) => ({ ...link, snippet: PLAIN.clean(summaries[position]?.[1]) }))
      .filter(hit => hit.title);
  },
  blocks: (page: string) =>
    [...page.matchAll(/<li class="b_algo"[^>]*>(.*?)<\/li\s*>/gis)]
      .flatMap(([, block]) => {
        const link = PLAIN.link(block!);
        const [, summary] = /<p[^>]*>(.*?)<\/p\s*>/is.exec(block!) ?? [];
        return link ? { ...link, snippet: PLAIN.clean(summary) } : [];
      })
      .filter(hit => hit.title),
};

const PIECES =
  '<script>|</script>|<script |<STYLE a="b">|</style >|<nav>|</nav>|<!--|-->|<br />|<br|<p>|</p>|<pre>|</li>|<|>|"|&|;|&amp;|&amp;lt;|\n| |\n \n|x|y z|<title>|</title>|<h3 class="t">|<h3 id="1" Class="T" >|</h3>|<span class="c-abstract">|</span>|<a href="u">|<a class="k" href=\\"v\\">|<a>|</a>|<li class="b_algo">|<li class="b_algo" id="2">'.split(
    '|',
  );

it('reads any markup by these rules', () => {
  let seed = 1;
  // The fixed seed gives the same pages in each run, so a failure can be repeated. The first value
  // is 48271, and 48271 % 40 = 31 makes a first page of 35 pieces. Products stay below 2^53 and
  // thus exact.
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const found = { headings: 0, blocks: 0 };
  for (let round = 0; round < 20_000; round++) {
    const pieces = Array.from({ length: 4 + random(40) }, () => PIECES[random(PIECES.length)]);
    const page = `<html>${pieces.join('')}`;
    expect(read(page), page).toMatchObject({ title: PLAIN.title(page), text: PLAIN.text(page) });
    for (const rule of ['headings', 'blocks'] as const) {
      const hits = readHits(page, rule);
      expect(hits, page).toEqual(PLAIN[rule](page));
      found[rule] += hits.length;
    }
  }
  // Without this, both sides could agree on empty lists in every round and the test would prove
  // nothing about hits.
  expect(Math.min(...Object.values(found))).toBeGreaterThan(50);
});

const OPEN_BOX = '<div class="result c-container" mu="';

it('is held up by no text that repeats itself', () => {
  for (const piece of [
    ...PIECES,
    '<tr>',
    '<tr><td>',
    '<td> ',
    '<table>',
    '<tr><td>a</td></tr>',
    '<h2>',
    OPEN_BOX,
  ]) {
    const page = `<html>${piece.repeat(2_000_000 / piece.length)}`;
    // Processor time of this process, in microseconds, doesn't grow with the load of other
    // programs as a clock's time would. The limit holds for the three readings together.
    const start = process.cpuUsage();
    read(page);
    readHits(page, 'headings');
    readHits(page, 'blocks');
    // The plain rules take minutes for many of them.
    expect(process.cpuUsage(start).user / 1e6, piece).toBeLessThan(10);
  }
});
