// The tool that works on the page in the workspace panel's browser tab: on its document, without mouse and pictures.
import { type WebContents, webContents } from 'electron';
import { attempt } from '../../../common/attempt';
import { messageOf } from '../../../common/error-text';
import type { ParametersOf, ToolContext } from '../../../common/tool-types';
import { normalizeImagePayload } from '../media/image-bytes';
import { getActiveWebviewId } from '../own-windows/workspace_browser_state';
import { defineTool } from './tool-sdk';

const TEXT_LENGTH = 6000;

const HOW_TO_FIND =
  '页面上没有这个 selector 指的元素。用 find_by_text 按文字找它（会给出可用的 selector），或先用 extract 看看页面上有什么。';
const NO_SUCH_TEXT =
  '没有带这段文字的链接、按钮或输入框（大小写也要一致）。换一段更短的文字，或用 extract 看看页面上写了什么。';
const NO_FIELD = '这个元素不能输入文字。请选 input、textarea、select 或可编辑区域。';
const NOT_TAKEN = '这个输入框不接受这段文字（下拉框要给出它有的选项，日期写成 2026-01-31，数字框只写数字）。';

const parameters = {
  type: 'object',
  properties: {
    action: {
      type: 'string',
      enum: ['navigate', 'exec', 'click', 'type', 'extract', 'screenshot', 'find_by_text'],
      description: 'Action to perform',
    },
    url: { type: 'string', description: 'For navigate: target URL' },
    code: {
      type: 'string',
      description:
        'For exec: JavaScript expression to evaluate in the page (must return a serializable value)',
    },
    selector: {
      type: 'string',
      description:
        'For click/type/extract: CSS selector of the target element (e.g. "#search", "input[name=q]")',
    },
    text: {
      type: 'string',
      description: 'For type: text to input. For find_by_text: text to search for',
    },
    truncate: { type: 'number', description: 'For extract: max chars to return (default 6000)' },
  },
  required: ['action'],
} as const;

type Params = ParametersOf<typeof parameters>;
type Action = (params: Params, ctx?: Partial<ToolContext>) => Promise<object>;

const ACTIONS: Record<Params['action'], Action> = {
  navigate,
  screenshot,
  async exec({ code }) {
    if (!code) throw new Error('exec 需要 code');
    return { result: await runInPage(code) };
  },
  async click({ selector }) {
    if (!selector) throw new Error('click 需要 selector');
    return runInPage<object>(onElement(selector, 'element.click();'));
  },
  async type({ selector, text }) {
    if (!selector || text == null) throw new Error('type 需要 selector 和 text');
    return runInPage<object>(onElement(selector, fillWith(text)));
  },
  async extract({ selector, truncate }) {
    const element = selector ? `document.querySelector(${literal(selector)})` : 'document.body';
    const found = await runInPage(`${element}?.innerText`);
    if (selector && found == null) return { text: '', length: 0, notFound: true, hint: HOW_TO_FIND };
    const text = String(found ?? '');
    return { text: text.slice(0, truncate || TEXT_LENGTH), length: text.length };
  },
  async find_by_text({ text }) {
    if (!text) throw new Error('find_by_text 需要 text');
    const found = await runInPage<object | null>(findByText(text));
    return found ?? { found: false, notFound: true, hint: NO_SUCH_TEXT };
  },
};

export default defineTool({
  name: 'workspace_browser',
  description:
    'Control the web page in the workspace browser tab: works on the real document of the embedded web view, not on a screenshot.',
  risk: 'danger',
  timeoutMs: 600_000,
  concurrencySafe: false,
  parameters,
  run: (params, ctx) => ACTIONS[params.action](params, ctx),
});

function activePage(): WebContents {
  const id = getActiveWebviewId();
  if (id === null) {
    throw new Error(
      '工作区浏览器未打开：请先在工作区打开「浏览器」tab（左侧工作区切到浏览器槽位），再操作。',
    );
  }
  const page = webContents.fromId(id);
  if (!page) throw new Error('工作区浏览器 webview 已失效，请重新在工作区打开浏览器 tab。');
  return page;
}

/** As if the user had done it: pages allow more then. */
async function runInPage<Result = unknown>(script: string): Promise<Result> {
  const page = activePage();
  try {
    return await page.executeJavaScript(script, true);
  } catch (error) {
    throw new Error(`页面脚本执行失败: ${messageOf(error)}`);
  }
}

/** The model's texts enter scripts as data only. */
const literal = (text: string) => JSON.stringify(text);

const onElement = (selector: string, action: string) => `(() => {
  const element = document.querySelector(${literal(selector)});
  if (!element) return { ok: false, err: 'not found', error: ${literal(HOW_TO_FIND)} };
  ${action}
  return { ok: true };
})()`;

/**
 * Frameworks watch the setter of the element's class: what is assigned past it they don't see. An editable element has
 * no value: its text is replaced like a person would, who deletes it for none. An insertion of none would take the
 * last paragraph away, and with it the place for the next text.
 */
const fillWith = (given: string) => `
  const given = ${literal(given)};
  const option = [...(element.options ?? [])].find(each => [each.value, each.text].includes(given));
  const text = option ? option.value : given;
  const before = element.value;
  if (!element.isContentEditable && !('value' in element)) {
    return { ok: false, err: 'not editable', error: ${literal(NO_FIELD)} };
  }
  if (element.isContentEditable) {
    element.focus();
    getSelection().selectAllChildren(element);
    document.execCommand(text ? 'insertText' : 'delete', false, text);
  } else try {
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value').set.call(element, text);
  } catch {
    element.value = text;
  }
  if (text && element.value === '') {
    element.value = before;
    return { ok: false, err: 'not accepted', error: ${literal(NOT_TAKEN)} };
  }
  for (const name of ['input', 'change']) element.dispatchEvent(new Event(name, { bubbles: true }));
  element.focus();`;

/** The first element with the text. Its selector leads to it, and to no other of its kind. */
const findByText = (text: string) => `(() => {
  const nameOf = each => (each.id ? '#' + CSS.escape(each.id) : each.tagName.toLowerCase());
  const pathOf = each => {
    if (document.querySelectorAll(nameOf(each)).length === 1) return nameOf(each);
    const { parentElement: parent } = each;
    return pathOf(parent) + ' > :nth-child(' + ([...parent.children].indexOf(each) + 1) + ')';
  };
  const usable = 'a, button, input, textarea, select, [role="button"], [contenteditable="true"]';
  const ownText = ({ innerText, value, placeholder }) => (innerText || value || placeholder || '').trim();
  const element = [...document.querySelectorAll(usable)].find(each => ownText(each).includes(${literal(text)}));
  if (!element) return null;
  const { x, y, width, height } = element.getBoundingClientRect();
  return {
    selector: document.querySelector(nameOf(element)) === element ? nameOf(element) : pathOf(element),
    tag: element.tagName.toLowerCase(),
    text: (element.innerText || element.value || '').trim().slice(0, 50),
    rect: { x: Math.round(x), y: Math.round(y), w: Math.round(width), h: Math.round(height) },
  };
})()`;

async function screenshot() {
  const picture = await activePage().capturePage();
  const payload = normalizeImagePayload(picture.toDataURL(), 'image/png');
  if (payload) return { success: true, base64: payload.base64, mime: payload.mime };
  return {
    success: false,
    action: 'screenshot',
    error: '页面截图为空，已中止（未上传给模型）',
    hint: '等页面加载完成后重试',
  };
}

async function navigate({ url }: Params, ctx?: Partial<ToolContext>) {
  if (!url) throw new Error('navigate 需要 url');
  // "localhost:3000" begins with no scheme but with a host.
  if (!/^[a-z][a-z\d+.-]*:(?!\d)/i.test(url)) {
    throw new Error(`网址要写完整，以 http:// 或 https:// 开头：${url}`);
  }
  const report = (event: { phase: string; ok?: true }) =>
    ctx?.progress?.({ tool: 'workspace_browser', url, ...event });
  // The page that hosts the tab brings it into view, which may open it in the first place.
  report({ phase: 'start' });
  const page = activePage();
  attempt(() => page.stop());
  const loadError = await page.loadURL(url).then(
    () => '',
    (error: unknown) => messageOf(error, String(error)),
  );
  const actualUrl = attempt(() => page.getURL(), '');
  // The load that was stopped may report its end as this one's. After any other error the address is that of a page
  // that isn't there.
  const isAborted = loadError.includes('ERR_ABORTED');
  if (!isSameAddress(actualUrl, url) || (loadError && !isAborted)) {
    return loadError || !actualUrl
      ? notArrived(url, actualUrl, loadError || '未到达目标页')
      : ledElsewhere(url, actualUrl);
  }
  report({ phase: 'done', ok: true });
  const stillLoading = attempt(() => page.isLoading(), false);
  const hint = stillLoading
    ? '已开始加载（页面还在加载中），**等 1~2 秒**再 exec/screenshot 取内容。'
    : '已到达目标页，可以继续 exec/screenshot。';
  const ignored = isAborted ? '（忽略了一次 ERR_ABORTED：那是上一次导航被这次打断的副产物）' : '';
  return { success: true, action: 'navigate', url, actualUrl, stillLoading, count: 1, hint: hint + ignored };
}

/** Most sites send whoever asks without encryption to the same page with it. */
function isSameAddress(actual: string, wanted: string): boolean {
  // The browser tells an address in its own spelling: Chinese characters and blanks are encoded there.
  const spelled = (address: string) =>
    attempt(() => new URL(address).href, address)
      .replace(/\/+$/, '')
      .toLowerCase();
  const is = spelled(actual);
  const should = is.startsWith('https:') ? spelled(wanted).replace(/^http:/, 'https:') : spelled(wanted);
  return actual !== '' && (is === should || is === `${should}/index.html`);
}

const notArrived = (url: string, actualUrl: string, message: string) => ({
  success: false,
  action: 'navigate',
  url,
  actualUrl,
  error: { code: 'NAVIGATE_FAILED', message, retryable: true },
  // Once more where the kit looks for them.
  error_code: 'NAVIGATE_FAILED',
  message,
  hint: failureHint(message, actualUrl || '空白'),
});

/** It may be the page that was meant, or one that asks for a login first. */
const ledElsewhere = (url: string, actualUrl: string) => ({
  ...notArrived(url, actualUrl, '未到达目标页'),
  hint: `网站转到了「${actualUrl}」，那个页面已经打开，可以直接用 exec/extract/screenshot 操作（可能是登录页：要登录就请用户来）。**不用再试原来的网址**，结果还会一样。`,
});

function failureHint(message: string, page: string): string {
  if (message.includes('ERR_ABORTED')) {
    return `导航被中断（ERR_ABORTED），且当前页仍是「${page}」。**下一步这样做**：① 确认网址是真实的 http/https（\`about:blank\` 不能用于测试）② 再调一次本动作（第一次常被上一次导航打断）③ 仍失败就改用 \`web_fetch\` 抓正文（不需要浏览器）。`;
  }
  if (/ERR_NAME_NOT_RESOLVED|ERR_CONNECTION/.test(message)) {
    return `域名解析/连接失败，当前页仍是「${page}」。**先核对网址拼写**；只想读正文的话直接用 \`web_fetch\`（不需要浏览器）。`;
  }
  return `导航失败：${message}。**先确认网址可访问**，再重试一次；连续两次失败就改用 \`web_fetch\` 抓正文。`;
}
