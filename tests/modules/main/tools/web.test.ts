// Linux only: its certificates are made with openssl.
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer, globalAgent } from 'node:https';
import { type AddressInfo, Socket } from 'node:net';
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ProgressEvent, ToolResult } from '../../../../app/common/tool-types';
import { executeTool } from '../../../../app/modules/main/tools';
import { SEARCH_SITES } from '../../../../app/settings';
import { makeCertificate } from '../../../file-server';

type Answer = (reply: ServerResponse, request: IncomingMessage) => unknown;

/** By path, with the query where only that tells two requests apart. */
let answers: Record<string, Answer> = {};
/**
 * Each path asked for on any of the servers, in order, which lets a case prove that something was
 * not requested.
 */
let requests: string[] = [];
const certificate = makeCertificate();

/**
 * The full address with its query is looked up first, then the path alone. An unknown path gives a
 * small HTML page with status 404, so for a search it is an engine that can be reached but has no
 * hits.
 */
function answer(request: IncomingMessage, reply: ServerResponse): void {
  const url = request.url ?? '';
  requests.push(url);
  const found = answers[url] ?? answers[url.split('?')[0]!];
  if (found) found(reply, request);
  else reply.writeHead(404, { 'Content-Type': 'text/html' }).end('<html>nothing');
}

/**
 * The two plain servers differ only in their port, which is enough to make the second one another
 * origin. All three share one handler and one request log.
 */
const servers = [createServer(answer), createServer(answer), createSecureServer(certificate, answer)];
let site = '';
let otherSite = '';
let secureSite = '';

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the addresses are known only after listening has
  // begun.
  for (const server of servers) await once(server.listen(0), 'listening');
  const [port, otherPort, securePort] = servers.map(server => (server.address() as AddressInfo).port);
  site = `http://localhost:${port}`;
  otherSite = `http://localhost:${otherPort}`;
  secureSite = `https://localhost:${securePort}`;
});
afterAll(() => {
  // `close` by itself only stops new connections; those kept alive or left without an answer must
  // be cut as well.
  for (const server of servers) server.close().closeAllConnections();
});
beforeEach(() => {
  answers = {};
  requests = [];
});

let events: ProgressEvent[] = [];

/**
 * Calls go through `executeTool`, not the tool directly, so the results carry the normalized
 * fields. The parameters are copied to keep the objects of the cases unchanged, and `events` holds
 * the progress of the latest run only.
 */
async function run(tool: string, params: object): Promise<ToolResult> {
  events = [];
  const ctx = { step_id: 's1', progress: (event: ProgressEvent) => events.push(event) };
  return (await executeTool(tool, { ...params }, ctx)) as ToolResult;
}

const send =
  (body: string | Buffer, headers = {}): Answer =>
  reply =>
    reply.writeHead(200, headers).end(body);
/**
 * Node writes header text as Latin-1. Recoding the UTF-8 bytes this way puts them on the wire
 * unchanged, so `/终点` arrives as a server sending raw UTF-8 would send it; plain ASCII is not
 * affected.
 */
const redirect =
  (location: string): Answer =>
  reply =>
    reply
      .writeHead(302, { Location: Buffer.from(location).toString('latin1') })
      .end('<html><title>Moved</title>');

/** The connection that last got a limit, by its length. */
const limited = new Map<number, Socket>();
/**
 * Taken before the spy is installed, so that the replacement can still call the real method.
 */
const { setTimeout: limit } = Socket.prototype;
// A `function` is needed because `this` is the socket being limited. Passing the call on keeps the
// real limit in force, while the map lets `silence` raise the timeout event on that socket at
// once.
vi.spyOn(Socket.prototype, 'setTimeout').mockImplementation(function (this: Socket, ms, onEnd) {
  limited.set(ms, this);
  return limit.call(this, ms, onEnd);
});

/** Nothing comes until this limit has passed, which takes no time. */
const silence =
  (ms: number): Answer =>
  () =>
    limited.get(ms)?.emit('timeout');

describe('web_fetch', () => {
  it('fetches a page as text, and other texts as they are', async () => {
    // A page with status 404 is still a successful fetch. The source has 36 characters; the title,
    // a blank line and the paragraph make 4 + 2 + 4 = 10.
    answers['/page'] = (reply, { headers }) => {
      expect(headers).toMatchObject({ 'user-agent': expect.stringContaining('Chrome/120') });
      reply.writeHead(404).end('<html><title>Lost</title><p>gone</p>');
    };
    expect(await run('web_fetch', { url: `${site}/page` })).toMatchObject({
      success: true,
      status: 404,
      title: 'Lost',
      content: 'Lost\n\ngone',
      format: 'text/extracted',
      originalSize: 36,
      extractedSize: 10,
    });
    const stamp = { tool: 'web_fetch', step_id: 's1' };
    expect(events).toEqual([
      { ...stamp, phase: 'start', url: `${site}/page` },
      { ...stamp, phase: 'done', url: `${site}/page`, title: 'Lost', size: 10 },
    ]);

    // Text that is not HTML comes back as it is and has no `format`.
    answers['/data'] = send('{"a": 1}');
    const data = await run('web_fetch', { url: `${site}/data` });
    expect([data['content'], data['format'], data.truncated]).toEqual(['{"a": 1}', undefined, false]);
  });

  // Six million zero bytes pack into very little, so the refusal shows that the 5 MB limit counts
  // unpacked bytes. An empty body under a packing header must give an empty text, although a
  // decompressor finds no valid stream in it.
  it('reads what a server packs without being asked, and refuses what would become endless', async () => {
    const packers = { gzip: gzipSync, deflate: deflateSync, br: brotliCompressSync };
    for (const [encoding, pack] of Object.entries(packers)) {
      answers['/packed'] = send(pack('你好'), { 'Content-Encoding': encoding });
      expect(await run('web_fetch', { url: `${site}/packed` })).toMatchObject({ content: '你好' });
      answers['/packed'] = send(pack(Buffer.alloc(6_000_000)), { 'Content-Encoding': encoding });
      expect((await run('web_fetch', { url: `${site}/packed` })).summary).toContain('响应过大');
      answers['/packed'] = send('', { 'Content-Encoding': encoding });
      expect(await run('web_fetch', { url: `${site}/packed` })).toMatchObject({ success: true, content: '' });
    }
  });

  it('says where the text of a page that scripts make can be read', async () => {
    // The body holds just an empty container and a script, so hardly any text can be extracted and
    // the hint has to name the browser tool.
    answers['/app'] = send('<html><title>Shop</title><body><div id="root"></div><script>run()</script>');
    expect((await run('web_fetch', { url: `${site}/app` })).hint).toContain('workspace_browser');
  });

  it('keeps the cells of a table apart', async () => {
    // The closing tags of some cells and rows are left out, as HTML permits. Cells must still be
    // split by tabs and rows by line breaks, or a number and its price would run together.
    answers['/prices'] = send(
      '<html><table><tr><th>no. 1<td>16.67 €</td></tr><tr><td>no. 2</td><td>3 €</td><tr><td>no. 3<td>4 €',
    );
    const { content } = await run('web_fetch', { url: `${site}/prices` });
    expect(content).toBe('no. 1\t16.67 €\nno. 2\t3 €\nno. 3\t4 €');
  });

  it('says what it fetched instead of a text, and how to get at it', async () => {
    // No content type is sent, so the kind has to be recognized by other means.
    answers['/a%20b.pdf'] = send('%PDF-1.7\n');
    const { summary } = await run('web_fetch', { url: `${site}/a%20b.pdf` });
    // The back reference `\1` requires the second command to read the very file that the first one
    // writes.
    expect(summary).toMatch(
      /是一份 PDF 文档，不是网页——请先用 pwsh 下载：`Invoke-WebRequest -UseBasicParsing 'http:.*\/a%20b\.pdf' -OutFile '(\/.*a%20b\.pdf)'`，再用 pwsh 读出文字：`python -m markitdown '\1'`/,
    );
  });

  it('cuts long texts and refuses endless ones', async () => {
    // The limit is inclusive and applies to the extracted text, so the `<html>` tag does not
    // count. One character more is cut to 50,000 plus a 15-character notice, hence 50,015.
    answers['/50000'] = send(`<html>${'x'.repeat(50_000)}`);
    answers['/50001'] = send(`<html>${'x'.repeat(50_001)}`);
    // 5 × 1024 × 1024 bytes are still loaded and then cut as text; a single byte more is refused
    // outright with advice to download.
    answers['/full'] = send(Buffer.alloc(5_242_880, 'x'));
    answers['/more'] = send(Buffer.alloc(5_242_881, 'x'));
    expect(await run('web_fetch', { url: `${site}/50000` })).toMatchObject({ extractedSize: 50_000 });
    const cut = await run('web_fetch', { url: `${site}/50001` });
    expect(cut).toMatchObject({
      truncated: true,
      hint: expect.stringContaining('Invoke-WebRequest'),
      extractedSize: 50_015,
      content: expect.stringMatching(/x\n\n\.\.\. \(截断至50KB\)$/),
    });
    const full = await run('web_fetch', { url: `${site}/full` });
    expect([full.truncated, (full['content'] as string).length]).toEqual([true, 50_015]);
    const refused = await run('web_fetch', { url: `${site}/more` });
    expect(refused.summary).toMatch(/^执行失败：响应过大（超过 5MB）——请用 pwsh 下载/);
  });

  it.each(['web_fetch', 'image'])('%s loads no further once nobody waits for it', async tool => {
    // Turns true only after the first byte has been sent, so the cancellation hits a download that
    // is already under way.
    let isGivenUp = false;
    const ended = new Promise(resolve => {
      answers['/endless'] = reply => {
        reply.on('close', resolve).write('a');
        isGivenUp = true;
      };
    });
    const ctx = { isCancelled: () => isGivenUp };
    expect(await executeTool(tool, { url: `${site}/endless` }, ctx)).toMatchObject({ success: false });
    // Resolves when the connection closes on the server's side. If the tool merely stopped waiting
    // and let the download go on, the case would hang here.
    await ended;
  });

  it('follows redirects on the same host, five at most and none twice', async () => {
    // The targets are relative, so `3` sent from `/2` has to be resolved to `/3`. Starting at `/2`
    // takes exactly five hops to `/7`; starting at `/1` would take six.
    for (let hop = 0; hop < 7; hop++) answers[`/${hop}`] = redirect(`${hop + 1}`);
    answers['/7'] = send('end');
    answers['/circle'] = redirect('/round');
    answers['/round'] = redirect('/circle');
    answers['/start'] = redirect('/终点');
    answers['/%E7%BB%88%E7%82%B9'] = send('中');

    expect(await run('web_fetch', { url: `${site}/2` })).toMatchObject({ content: 'end' });
    expect(events[1]).toMatchObject({ phase: 'redirect', url: `${site}/2`, to: `${site}/3` });
    // Emptied so that the count below covers the next run alone: the first request and five hops
    // make six, and `/7` is not reached.
    requests = [];
    const stopped = { success: false, status: 0, content: '' };
    expect(await run('web_fetch', { url: `${site}/1` })).toMatchObject({
      ...stopped,
      note: '重定向超过 5 跳，已停止',
    });
    expect(requests).toHaveLength(6);
    const circle = await run('web_fetch', { url: `${site}/circle` });
    // Recognized as a circle as such, with its own note, instead of running into the limit of five
    // hops.
    expect(circle).toMatchObject({ ...stopped, note: '检测到重定向环，已停止' });
    expect(await run('web_fetch', { url: `${site}/start` })).toMatchObject({ content: '中' });
  });

  it('only reports a redirect to another host', async () => {
    answers['/here'] = redirect('/there');
    answers['/there'] = redirect(`${otherSite}/secret`);
    expect(await run('web_fetch', { url: `${site}/here` })).toMatchObject({
      success: true,
      status: 302,
      title: 'Moved',
      format: 'redirect/notice',
      originalSize: 26,
      extractedSize: 0,
      content: `[跨源重定向，未自动跟随]\n目标地址: ${otherSite}/secret\n如需这个页面，请直接用这个地址再调一次 web_fetch。`,
    });
    // The other server writes to the same log, so a followed redirect would show up here as
    // `/secret`.
    expect(requests).toEqual(['/here', '/there']);
  });

  it('explains a redirect into nothing', async () => {
    answers['/here'] = redirect('/silent');
    // The limit of a page fetch is 20 s. The timeout is raised as soon as the request arrives, so
    // the case does not wait for it.
    answers['/silent'] = silence(20_000);
    const result = await run('web_fetch', { url: `${site}/here` });
    // After a redirect the failure is handed over as readable content with status 0, so the model
    // learns both addresses. The same silent page asked for directly, further down, is an ordinary
    // failure.
    expect(result).toMatchObject({ success: true, status: 0, format: 'redirect/failed' });
    expect((result['content'] as string).split('\n').slice(0, 5)).toEqual([
      '[重定向后无法访问]',
      `原地址: ${site}/here`,
      `跳转到: ${site}/silent`,
      '失败原因: 请求超时（20秒）',
      '可以试试带 allowInsecure:true 重试（若是证书问题）；若是网络不通，换别的来源。',
    ]);
    expect((await run('web_fetch', { url: `${site}/silent` })).summary).toBe('执行失败：请求超时（20秒）');
  });

  it('checks certificates unless it is told not to', async () => {
    answers['/'] = send('in');
    const refused = await run('web_fetch', { url: secureSite });
    expect(refused).toMatchObject({ success: false, summary: expect.stringContaining('certificate') });
    expect(await run('web_fetch', { url: secureSite, allowInsecure: true })).toMatchObject({ content: 'in' });
    // Asked again without the flag after it has worked once: permission for one call must not
    // carry over to the next.
    expect((await run('web_fetch', { url: secureSite })).success).toBe(false);
  });

  // The first two have no scheme and fail the format check, the third has one that is not
  // supported, and nothing is expected to listen on port 1.
  it.each([
    ['', '网址格式不正确: '],
    ['example.com', '网址格式不正确: example.com（要以 http:// 或 https:// 开头）'],
    ['ftp://localhost/', 'Protocol "ftp:" not supported'],
    ['http://localhost:1/', 'ECONNREFUSED'],
  ])('says why it can not fetch %j', async (url, reason) => {
    const { summary } = await run('web_fetch', { url });
    expect(summary).toMatch(/^执行失败：/);
    expect(summary).toContain(reason);
  });
});

describe('web_search', () => {
  // Two different failures: no engine could be reached, or at least one opened and showed no hits.
  // Only the second is worth trying with other words.
  const NO_ENGINE = '所有搜索引擎均无法访问，请检查网络连接';
  const NO_HIT = '搜索引擎能打开，但结果页里没有找到结果——请换个说法再搜';

  beforeAll(() => {
    // Each engine has a folder of its own.
    for (const name of Object.keys(SEARCH_SITES) as (keyof typeof SEARCH_SITES)[]) {
      // The settings object is changed in place, so the tool, which was imported before, sees the
      // local addresses when it searches.
      SEARCH_SITES[name] = `${secureSite}/${name}`;
    }
    // Makes the default agent accept the test certificate. It must stay inside this group: the
    // page cases above run earlier and need that certificate to be refused.
    globalAgent.options.ca = certificate.cert;
  });

  // Builds a result page with a linked heading and an abstract per hit, in the markup expected of
  // `baidu`.
  const headings = (...hits: [url: string, title: string, summary: string][]) =>
    send(
      hits
        .map(
          ([url, title, summary]) =>
            `<h3 class="t"><a href="${url}">${title}</a></h3><span class="c-abstract">${summary}</span>`,
        )
        .join(''),
    );

  it('takes the hits of the first engine that has some', async () => {
    // `baidu` has no answer here and serves the page without hits, so the search moves on to
    // `bing_cn`. Entities in the address are decoded, while in title and snippet they turn into
    // spaces, which explains the three between A and B.
    answers['/bing_cn/search'] = send(
      '<li class="b_algo"><h2><a href="https://a.example/?x=1&amp;y">A &amp; <b>B</b></a></h2><p>one&nbsp;two</p></li>',
    );
    const result = await run('web_search', { query: ' 天气 ' });
    expect(result).toMatchObject({
      success: true,
      results: [{ title: 'A   B', url: 'https://a.example/?x=1&y', snippet: 'one two', source: 'bing_cn' }],
    });
    expect(result).not.toHaveProperty('note');
    expect(result).not.toHaveProperty('perQuery');
    // The query is trimmed and encoded, and no engine is asked after the first hit. The progress
    // events below show the addresses without their trailing options.
    expect(requests).toEqual([
      '/baidu/s?wd=%E5%A4%A9%E6%B0%94&rn=10',
      '/bing_cn/search?q=%E5%A4%A9%E6%B0%94&form=QBLH',
    ]);
    const stamp = { tool: 'web_search', step_id: 's1', query: '天气' };
    expect(events).toEqual([
      { ...stamp, phase: 'start', engine: 'baidu', url: `${secureSite}/baidu/s?wd=%E5%A4%A9%E6%B0%94` },
      {
        ...stamp,
        phase: 'start',
        engine: 'bing_cn',
        url: `${secureSite}/bing_cn/search?q=%E5%A4%A9%E6%B0%94`,
      },
      { ...stamp, phase: 'done', engine: 'bing_cn', count: 1 },
    ]);
  });

  it('merges up to four queries', async () => {
    // The hit whose title is only a space is dropped. Hits without an address are not treated as
    // repeats of each other, so `three` and `four` both stay, while `again` shares `u1` with `one`
    // and gives way to it.
    answers['/baidu/s?wd=a&rn=10'] = headings(['u1', 'one', 's1'], ['', '&nbsp;', 's2'], ['', 'three', 's3']);
    answers['/baidu/s?wd=b&rn=10'] = headings(['u1', 'again', ''], ['', 'four', '']);
    // The blank entry is dropped before counting, so a, b, the broken character and d are the
    // four; `e` and the single `query` are left out. Half a surrogate pair can not be encoded,
    // which fails that query alone. The counts per query are taken before merging, so b still has
    // 2.
    const result = await run('web_search', { queries: [' ', 'a', 'b', '\ud800', 'd', 'e'], query: 'f' });
    expect(result).toMatchObject({
      success: true,
      note: '',
      results: [
        { url: 'u1', title: 'one', snippet: 's1' },
        { url: '', title: 'three', snippet: 's3' },
        { url: '', title: 'four' },
      ],
      perQuery: [
        { query: 'a', success: true, count: 2, note: '' },
        { query: 'b', success: true, count: 2, note: '' },
        { query: '\ud800', success: false, count: 0, note: 'URI malformed' },
        { query: 'd', success: false, count: 0, note: NO_HIT },
      ],
    });
  });

  it('passes over engines that are silent, endless or lead astray', async () => {
    // Three ways to fail at once: a relative redirect, which is not followed, a server that stays
    // silent for the 8 s limit, and an absolute redirect, which is followed.
    answers['/baidu/s'] = redirect('/relative');
    answers['/bing_cn/search'] = silence(8000);
    answers['/bing/search'] = redirect(`${secureSite}/moved`);
    // The padding character takes three bytes in UTF-8, so a page of 2,000,000 characters is about
    // 6 MB. It is accepted and one more character is not: the limit counts characters, not bytes.
    const pageOf = (length: number) => '<li class="b_algo"><a href="u">x</a></li>'.padEnd(length, '中');
    answers['/moved'] = send(pageOf(2_000_000));
    expect(await run('web_search', { query: 'x' })).toMatchObject({ results: [{ source: 'bing' }] });
    answers['/moved'] = send(pageOf(2_000_001));
    expect(await run('web_search', { query: 'x' })).toMatchObject({
      success: false,
      results: [],
      note: NO_ENGINE,
    });
    expect(events.at(-1)).toMatchObject({ phase: 'error', error: NO_ENGINE });
    // A redirect to itself must end as a failure and not keep the search going for ever.
    answers['/bing/search'] = redirect(`${secureSite}/bing/search`);
    expect(await run('web_search', { query: 'x' })).toMatchObject({ success: false });
  });

  it('needs something to search for', async () => {
    // In the second set the blank list wins over the usable `query`: once the list has entries,
    // the single one is not consulted.
    for (const params of [{}, { queries: [' '], query: 'x' }, { queries: [], query: ' ' }]) {
      expect(await run('web_search', params)).toMatchObject({
        success: false,
        results: [],
        note: '缺少查询词：要么传 `queries`（数组，推荐），要么传 `query`（单个，兼容旧调用）',
      });
    }
    // The refusal has to come before any engine is contacted.
    expect(requests).toEqual([]);
  });
});
