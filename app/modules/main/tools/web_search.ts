// The tool that searches the web: it reads the result pages of search engines, one after another until one has hits.
import { messageOf } from '../../../common/error-text';
import { bodyOf, getReply, redirectOf } from '../../../common/get-reply';
import { onThread } from '../../../common/on-thread';
import type { ToolContext } from '../../../common/tool-types';
import { SEARCH_SITES } from '../../../settings';
import { BROWSER_NAME } from '../web/browser-name';
import { type Hit, type PageRule, readHits } from '../web/result-pages';
import { defineTool } from './tool-sdk';
import { ZID_TOOL_DESCRIPTIONS } from './zid-tool-descriptions';

const MAX_QUERIES = 4;
const SILENCE_MS = 8000;
const MAX_CHARACTERS = 2_000_000;
const MAX_REDIRECTS = 5;

interface Engine {
  label: keyof typeof SEARCH_SITES;
  path: string;
  more: string;
  rule: PageRule;
}

/** In the order that suits networks in mainland China. */
const ENGINES: Engine[] = [
  { label: 'baidu', path: '/s?wd=', more: '&rn=10', rule: 'headings' },
  { label: 'bing_cn', path: '/search?q=', more: '&form=QBLH', rule: 'blocks' },
  { label: 'bing', path: '/search?q=', more: '&form=QBLH', rule: 'blocks' },
];

const NO_QUERY = '缺少查询词：要么传 `queries`（数组，推荐），要么传 `query`（单个，兼容旧调用）';
const NO_ENGINE = '所有搜索引擎均无法访问，请检查网络连接';
const NO_HIT = '搜索引擎能打开，但结果页里没有找到结果——请换个说法再搜';
const NO_RESULT = '所有查询均未取到结果（可能是网络问题或查询词太窄）';

interface Found {
  success: boolean;
  results: (Hit & { source: string })[];
  note?: string;
}

export default defineTool({
  name: 'web_search',
  description: ZID_TOOL_DESCRIPTIONS.web_search,
  risk: 'safe',
  timeoutMs: 60_000,
  concurrencySafe: true,
  parameters: {
    type: 'object',
    properties: {
      queries: {
        type: 'array',
        items: { type: 'string' },
        description: '一次查多个关键词（1～4 个），结果合并返回；与 query 二选一，推荐用这个',
      },
      query: {
        type: 'string',
        description: '单个查询（旧写法）：一句自然语言的搜索词，只表达一个搜索意图',
      },
    },
    required: [],
  },
  async run({ queries, query }, ctx) {
    const given = queries?.length ? queries : [query ?? ''];
    const wanted = given.map(text => text.trim()).filter(Boolean);
    const [first, ...others] = wanted.slice(0, MAX_QUERIES);
    if (!first) return { success: false, results: [], note: NO_QUERY };
    return others.length ? searchAll([first, ...others], ctx) : search(first, ctx);
  },
});

/** One query at a time, so that no engine gets several requests at once. */
async function searchAll(queries: string[], ctx?: Partial<ToolContext>) {
  const perQuery = [];
  const results: Found['results'] = [];
  const seen = new Set<string>();
  for (const query of queries) {
    const found = await search(query, ctx).catch(
      (error): Found => ({ success: false, results: [], note: messageOf(error, '搜索异常') }),
    );
    const { success, note = '' } = found;
    perQuery.push({ query, success, count: found.results.length, note });
    for (const hit of found.results) {
      if (!seen.has(hit.url)) results.push(hit);
      if (hit.url) seen.add(hit.url);
    }
  }
  const success = perQuery.some(entry => entry.success);
  return { success, results, perQuery, note: success ? '' : NO_RESULT };
}

/** Fails only on a text that no address can hold. */
async function search(query: string, ctx?: Partial<ToolContext>): Promise<Found> {
  const encoded = encodeURIComponent(query);
  const tell = (phase: string, more: object) =>
    ctx?.progress?.({ tool: 'web_search', step_id: ctx.step_id, phase, query, ...more });

  let note = NO_ENGINE;
  for (const { label, path, more, rule } of ENGINES) {
    const url = SEARCH_SITES[label] + path + encoded;
    tell('start', { engine: label, url });
    const hits = await ask(url + more, rule).catch(() => undefined);
    if (hits?.length === 0) note = NO_HIT;
    if (!hits?.length) continue;
    tell('done', { engine: label, count: hits.length });
    return { success: true, results: hits.map(hit => ({ ...hit, source: label })) };
  }
  tell('error', { error: note });
  return { success: false, results: [], note };
}

async function ask(url: string, rule: PageRule): Promise<Hit[]> {
  const page = await fetchPage(url);
  return onThread(require.resolve('../web/result-pages'), readHits, page, rule);
}

/** Whatever the status: an error page has no hits. */
async function fetchPage(url: string, redirects = 0): Promise<string> {
  const address = new URL(url);
  if (address.protocol !== 'https:' || redirects > MAX_REDIRECTS) throw new Error('重定向无效');
  const options = { headers: { 'User-Agent': BROWSER_NAME }, timeout: SILENCE_MS };
  const reply = await getReply(address, options, '超时');
  const target = redirectOf(reply);
  if (target) {
    reply.on('error', () => {}).destroy();
    return fetchPage(target, redirects + 1);
  }
  let page = '';
  for await (const piece of bodyOf(reply).setEncoding('utf8')) {
    page += piece;
    if (page.length > MAX_CHARACTERS) throw new Error('响应过大');
  }
  return page;
}
