// The tool that fetches one web address as text. A redirect to another host is only reported: nobody may lead the tool
// from a public address into the user's own network.
import type { RequestOptions } from 'node:https';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import { bodyOf, getReply, redirectOf } from '../../../common/get-reply';
import { abortable } from '../../../common/heartbeat';
import { onThread } from '../../../common/on-thread';
import { downloadOf, HEAD_BYTES, kindOfBinary, refusalOf } from '../media/not-text';
import { BROWSER_NAME } from '../web/browser-name';
import { readPage } from '../web/page-text';
import { defineTool } from './tool-sdk';
import { ZID_TOOL_DESCRIPTIONS } from './zid-tool-descriptions';

const MAX_HOPS = 5;
const MAX_BYTES = 5 * 1024 * 1024;
const SILENCE_MS = 20_000;
const MAX_CHARACTERS = 50_000;

const HEADERS = {
  'User-Agent': BROWSER_NAME,
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8',
};

export default defineTool({
  name: 'web_fetch',
  description: ZID_TOOL_DESCRIPTIONS.web_fetch,
  risk: 'safe',
  timeoutMs: 60_000,
  concurrencySafe: true,
  parameters: {
    type: 'object',
    properties: {
      url: { type: 'string', description: '完整网址，以 http:// 或 https:// 开头' },
      allowInsecure: {
        type: 'boolean',
        description:
          '设为 true 时不校验服务器证书；只在遇到证书错误（如 "unable to verify the first certificate"）后使用',
        default: false,
      },
    },
    required: ['url'],
  },
  async run({ url, allowInsecure }, ctx) {
    const tell = (phase: string, more: object) =>
      ctx?.progress?.({ tool: 'web_fetch', step_id: ctx.step_id, phase, ...more });
    tell('start', { url });

    const visited = new Set<string>();
    let address = url;
    while (!visited.has(address)) {
      visited.add(address);
      let reply: Reply;
      try {
        reply = await abortable(ctx, ({ signal }) =>
          fetchOnce(address, { rejectUnauthorized: allowInsecure !== true, signal }, ctx?.workspaceDir),
        );
      } catch (error) {
        if (address === url) throw error;
        tell('done', { url });
        return unreachable(url, address, messageOf(error, '未知错误'), allowInsecure === true);
      }

      const { redirect } = reply;
      const target = redirect && (attempt(() => new URL(redirect, address).href) ?? redirect);
      if (target && isSameHost(url, target)) {
        if (visited.size > MAX_HOPS) return stopped(`重定向超过 ${MAX_HOPS} 跳，已停止`);
        tell('redirect', { url: address, to: target });
        address = target;
        continue;
      }

      const done = (more: object) => tell('done', { url, ...more });
      return readReply(reply, { address, target, folder: ctx?.workspaceDir, done });
    }
    return stopped('检测到重定向环，已停止');
  },
});

interface Reply {
  status: number;
  type?: string;
  /** Where the server sends whoever asks. */
  redirect?: string;
  body: Buffer;
}

interface Origin {
  address: string;
  /** On another host, where the server sends whoever asks. */
  target: string | undefined;
  folder: string | undefined;
  done(more: object): void;
}

const MADE_BY_SCRIPTS =
  '网页里没有正文，内容可能要运行脚本才有——可以用 workspace_browser 打开它，再用 extract 读。';

async function readReply({ status, type, body }: Reply, { address, target, folder, done }: Origin) {
  const binary = target ? undefined : kindOfBinary(body.subarray(0, HEAD_BYTES));
  if (binary) throw refusalOf(binary, address, '不是网页', folder);
  const module = require.resolve('../web/page-text');
  const { text, title, size, isHtml, isTruncated } = await onThread(
    module,
    readPage,
    body,
    MAX_CHARACTERS,
    type,
  );
  if (target) {
    done({ status });
    return leadsAway(target, status, title, body.length);
  }
  const content = isTruncated ? `${text}\n\n... (截断至50KB)` : text;
  const hint = isTruncated ? `要看其余部分，请先${downloadOf(address, folder).way}，再用 read 分段读。` : '';
  const result = { success: true, status, content, truncated: isTruncated, hint };
  if (!isHtml) {
    done({ size });
    return result;
  }
  done({ title, size: content.length });
  return {
    ...result,
    hint: text === title ? MADE_BY_SCRIPTS : hint,
    title,
    format: 'text/extracted',
    originalSize: size,
    extractedSize: content.length,
  };
}

async function fetchOnce(url: string, more: RequestOptions, folder?: string): Promise<Reply> {
  const address = attempt(() => new URL(url));
  if (!address) throw new Error(`网址格式不正确: ${url && `${url}（要以 http:// 或 https:// 开头）`}`);
  const options = { headers: HEADERS, timeout: SILENCE_MS, ...more };
  const reply = await getReply(address, options, `请求超时（${SILENCE_MS / 1000}秒）`);
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of bodyOf(reply)) {
    size += piece.length;
    if (size > MAX_BYTES) throw new Error(`响应过大（超过 5MB）——请${downloadOf(url, folder).way}`);
    pieces.push(piece);
  }
  return {
    status: reply.statusCode ?? 0,
    type: reply.headers['content-type'],
    redirect: redirectOf(reply),
    body: Buffer.concat(pieces),
  };
}

/** A change between http and https is none of the host. */
function isSameHost(url: string, target: string): boolean {
  const [one, other] = [url, target].map(text => attempt(() => new URL(text)));
  return Boolean(one && other && one.hostname === other.hostname && one.port === other.port);
}

const stopped = (note: string) => ({ success: false, status: 0, content: '', note });

/** This and the next are successes: the model gets an explanation, and `format` says that it is no page. */
const leadsAway = (target: string, status: number, title: string, originalSize: number) => ({
  success: true,
  status,
  content: [
    '[跨源重定向，未自动跟随]',
    `目标地址: ${target}`,
    '如需这个页面，请直接用这个地址再调一次 web_fetch。',
  ].join('\n'),
  title,
  format: 'redirect/notice',
  originalSize,
  extractedSize: 0,
  note: '跨源重定向不自动跟随（安全策略）',
});

const unreachable = (url: string, target: string, reason: string, allowInsecure: boolean) => ({
  success: true,
  status: 0,
  content: [
    '[重定向后无法访问]',
    `原地址: ${url}`,
    `跳转到: ${target}`,
    `失败原因: ${reason}`,
    allowInsecure
      ? '（已尝试忽略证书错误，仍失败——可能是网络不通或该站点在当前网络无法访问）'
      : '可以试试带 allowInsecure:true 重试（若是证书问题）；若是网络不通，换别的来源。',
    '提示：不要反复重试同一个地址，换个来源或用已有信息作答。',
  ].join('\n'),
  title: '',
  format: 'redirect/failed',
  originalSize: 0,
  extractedSize: 0,
  note: `重定向后目标不可达: ${reason}`,
});
