/*
 * Covers the wrapper that turns a plain tool definition into a uniform one. `defineTool` checks
 * the definition once; its `run` then checks the parameters, calls the body, and passes what came
 * back or was raised through `normalizeResult`, with `_errorHint` supplying advice for failures.
 * The cases go down that path from the outside in, and later call the two helpers directly with
 * many input shapes. Several spy on the console, which is restored after each case.
 */
import { existsSync } from 'node:fs';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { _errorHint, defineTool, normalizeResult } from '../../../../app/modules/main/tools/tool-sdk';

afterEach(() => vi.restoreAllMocks());

const description = 'A tool for the tests that answers whatever the case wants it to.';

describe('defineTool', () => {
  it('types and checks the parameters, and keeps the unwrapped run out of every listing', async () => {
    // Counts executions of the body, so that the case can prove a refused call did not get that
    // far.
    const body = vi.fn();
    const tool = defineTool({
      name: 'repeat',
      description,
      parameters: {
        type: 'object',
        properties: { text: { type: 'string' }, times: { type: 'integer' } },
        required: ['text'],
      },
      risk: 'write',
      run({ text, times }) {
        body();
        return { success: true, text: text.repeat(times ?? 2) };
      },
    });
    expect(tool.schema).toEqual({
      name: 'repeat',
      description,
      parameters: expect.anything(),
      risk: 'write',
      timeoutMs: 60_000,
      concurrencySafe: false,
      whenNotToUse: '',
      aliases: [],
    });
    // `__vqrTool` and `_rawRun` can be read but are not enumerable own keys, so code that lists or
    // copies the tool does not pick up the unwrapped function.
    expect(Object.keys(tool)).toEqual(['schema', 'run']);
    expect(tool.__vqrTool).toBe(true);
    // The raw run answers at once, without validation and without added fields such as `outcome`.
    // `times` is left out, so the default of 2 gives `aa`.
    expect(tool._rawRun({ text: 'a' })).toEqual({ success: true, text: 'aa' });
    expect(await tool.run({ text: 'a', times: 3 })).toMatchObject({
      success: true,
      text: 'aaa',
      outcome: 'ok',
    });

    // Forgets the two successful calls above; otherwise the check below that the body was not
    // called would fail.
    body.mockClear();
    // Calling with no argument is treated as an empty record, so it ends in a normal result about
    // the missing `text` and not in an exception.
    expect(await tool.run()).toMatchObject({
      success: false,
      summary: '参数不合规，未执行',
      hint: '请修正后重试：\n· 缺少必填参数「text」（应传 string）',
      duration_ms: 0,
      outcome: 'error',
      error: { code: 'ERROR', message: '参数不合规，未执行', retryable: false },
    });
    expect(body).not.toHaveBeenCalled();
  });

  it('refuses a definition that breaks the rules, all of them at once', () => {
    // Three faults are planted: a capital in the name, an empty description and no `run`.
    // Parameters and risk are valid, so exactly three violations must arrive in a single error.
    const broken = { name: 'Ls', description: '', parameters: { type: 'object' }, risk: 'safe' };
    expect(() => defineTool(broken as never)).toThrow(
      expect.objectContaining({
        code: 'TOOL_SPEC_INVALID',
        violations: expect.objectContaining({ length: 3 }),
        message: expect.stringMatching(
          /^工具定义不合规（3 处）：\n· name「Ls」.+\n· 缺 desc.+\n· 缺 run.+\n\n【正解】/,
        ),
      }),
    );
  });

  it('sends the author of a wrong definition to a guide that is there', () => {
    const define = () => defineTool({} as never);
    expect(define).toThrow(/ai\/skills\/tool-making\/SKILL\.md/);
    // The path is relative to the working directory, so this holds only when the tests start from
    // the root of the repository.
    expect(existsSync('ai/skills/tool-making/SKILL.md')).toBe(true);
  });

  it.each([
    [
      Object.assign(new Error('no such file'), { code: 'ENOENT' }),
      'no such file',
      'no such file',
      /^路径不存在/,
    ],
    ['ETIMEDOUT: timeout', '未知错误', 'ETIMEDOUT: timeout', /^操作超时/],
    [undefined, '未知错误', 'undefined', /^执行失败/],
  ])('words what a tool raised: %s', async (raised, summary, text, hint) => {
    // The summary uses the message of a real error only; a raised string or undefined becomes 未知错误
    // there, while `data.error` keeps the raised value as text. The hint is still found from such
    // a string, as ETIMEDOUT shows.
    const tool = defineTool({
      name: 'fail',
      description,
      parameters: { type: 'object' },
      risk: 'safe',
      run: () => Promise.reject(raised),
    });
    expect(await tool.run()).toMatchObject({
      success: false,
      summary: `执行失败：${summary}`,
      data: { error: text },
      hint: expect.stringMatching(hint),
      error: { code: 'ERROR', message: `执行失败：${summary}` },
    });
  });
});

// Order and precision of the patterns matter here. `net::ERR_TIMED_OUT` must get the timeout
// advice and not the general network one, a message that brings its own advice after the dash gets
// an empty hint, and 超时 is found even behind a line break. A bare `ERR_SOCKET_TIMEOUT` code falls
// through to the general answer.
it.each([
  [{ code: 'TOOL_PARAM_INVALID' }, '参数不合规'],
  [{ message: '太长——请分段读' }, /^$/],
  [{ message: 'net::ERR_ABORTED' }, '页面加载被中断'],
  [{ message: 'net::err_connection_refused' }, '网络层失败'],
  [{ message: 'getaddrinfo ENOTFOUND nowhere.example' }, '网络层失败'],
  [{ message: 'fetch failed' }, '网络层失败'],
  [{ message: 'Python 进程未启动' }, '环境面板'],
  [{ message: 'net::ERR_TIMED_OUT' }, '目标响应超时'],
  [{ message: 'EPERM: rename' }, '没有权限'],
  [{ code: 'UNKNOWN', message: "UNKNOWN: unknown error, open 'a'" }, '文件可能只在云端'],
  [{ code: 'ERR_SOCKET_TIMEOUT' }, '执行失败'],
  [{ message: '等待\n超时' }, '操作超时'],
])('the hint for %j', (error, start) => {
  expect(_errorHint(error)).toMatch(start);
});

describe('normalizeResult', () => {
  // The complete `effect` record with nothing measured. Partial or malformed input must be filled
  // up to this shape, so readers need not test for absent fields.
  const noEffect = { verified: null, method: 'none', ratio: null, reason: '', hint: '' };

  // The rows fix which field wins. `success` beats a contradicting `ok`, failure beats `empty`,
  // and an unknown outcome such as `great` falls back to `ok`. Only a real `true` sets
  // `truncated`. With two codes, `code` decides the outcome while `error_code` goes into the
  // error. A lone `effect_ratio` is not taken as a measurement, but it fills the ratio once an
  // `effect` is there too.
  it.each([
    [
      { success: false, ok: true },
      { ok: false, success: false, outcome: 'error' },
    ],
    [
      { success: true, empty: true },
      { outcome: 'empty', error: null },
    ],
    [{ success: false, empty: true }, { outcome: 'error' }],
    [{ success: false, notFound: true }, { outcome: 'not_found' }],
    [{ success: true, outcome: 'partial' }, { outcome: 'partial' }],
    [{ success: true, outcome: 'great' }, { outcome: 'ok' }],
    [{ success: true, truncated: 'yes' }, { truncated: false }],
    [{ success: true, data: null }, { data: null }],
    [{ success: false }, { error: { code: 'ERROR', message: '执行失败', hint: '', retryable: false } }],
    [
      { success: false, code: 'TIMEOUT', error_code: 'MISSING_TARGET', error: 'slow', tip: 'wait' },
      {
        outcome: 'timeout',
        code: 'TIMEOUT',
        hint: 'wait',
        error: { code: 'MISSING_TARGET', message: 'slow', hint: '', retryable: true },
      },
    ],
    [{ success: false, note: '断网' }, { error: { message: '断网' } }],
    [
      { success: false, code: 'EXPIRED' },
      { error: { code: 'EXPIRED', message: '执行失败', hint: '', retryable: true } },
    ],
    [
      { success: true, effect_verified: false, effect_method: 'pixel-diff', effect_ratio: 0.001 },
      {
        success: true,
        effect_ratio: 0.001,
        effect: { ...noEffect, verified: false, method: 'pixel-diff', ratio: 0.001 },
      },
    ],
    [
      { success: true, effect: { verified: true, hint: 'h' } },
      { effect: { ...noEffect, verified: true, hint: 'h' } },
    ],
    [{ success: true, effect: 'text', effect_ratio: 1 }, { effect: { ...noEffect, ratio: 1 } }],
    [{ success: true, effect_ratio: 1 }, { effect: noEffect }],
  ])('%j', (raw, expected) => {
    // Taken before the call, since the normalizer must build a new record and leave the tool's own
    // object as it was.
    const before = structuredClone(raw);
    expect(normalizeResult(raw)).toMatchObject(expected);
    expect(raw).toEqual(before);
  });

  it('gives the model each hint once', () => {
    // A hint could sit at the top level, in `error` and in `effect`. Searching the serialized
    // result counts the copies wherever they are, and repeated text would cost the model context.
    for (const raw of [
      { success: true, hint: 'next' },
      { success: false, effect: {}, hint: 'next' },
    ]) {
      expect(JSON.stringify(normalizeResult(raw)).match(/next/g)).toHaveLength(1);
    }
  });

  it('takes a return that is no record as the data of a success', () => {
    // Longer than a summary may be: the summary keeps the first 120 characters, while `data` keeps
    // all 300.
    const text = 'x'.repeat(300);
    const plain = {
      ok: true,
      success: true,
      truncated: false,
      hint: '',
      duration_ms: 5,
      outcome: 'ok',
      error: null,
      effect: noEffect,
    };
    expect(normalizeResult(text, undefined, { durationMs: 5 })).toEqual({
      ...plain,
      summary: 'x'.repeat(120),
      data: text,
    });
    // A tool that returns nothing still succeeds, with an explicit null as data.
    expect(normalizeResult(undefined, undefined, { durationMs: 5 })).toEqual({
      ...plain,
      summary: '',
      data: null,
    });
  });

  it('marks and logs a success that the tool did not declare', () => {
    // The text `yes` is no boolean, so success is inferred and a warning is logged. The logger
    // throws here on purpose: a broken console must not cost the caller the result.
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {
      throw new Error('EPIPE');
    });
    const result = normalizeResult({ success: 'yes', content: 'c' }, { name: 'read' });
    expect(result).toMatchObject({ success: true, content: 'c', outcome: 'ok_inferred', inferred: true });
    expect(result.hint).toMatch(/^该工具未显式声明成功/);
    // The advice about the missing flag belongs to the whole result and must not spill into the
    // effect record.
    expect(result.effect.hint).toBe('');
    expect(warn).toHaveBeenCalledWith(
      '[ToolSDK] 无成功标志：工具 `read` 没返回 success/ok，已按「疑似成功」处理（建议补显式标志）',
    );
    // A hint from the tool itself takes precedence over the one about the missing flag.
    expect(normalizeResult({ hint: 'own' }).hint).toBe('own');
  });
});

it('logs a result that lacks declared fields and hands it on unchanged', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // `controls` must be an array but arrives as a record, and `count` is required but absent;
  // `note` is optional. That makes two findings, reported in one warning.
  const tool = defineTool({
    name: 'controls',
    description,
    parameters: { type: 'object' },
    risk: 'safe',
    output: { schema: { controls: { type: 'array', required: true }, count: { required: true }, note: {} } },
    run: () => ({ success: true, controls: {} }),
  });
  // The mismatch is for the log only; the wrongly typed value goes through to the caller.
  expect(await tool.run()).toMatchObject({ success: true, controls: {} });
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[tool-sdk] 输出契约不符：controls 缺少/类型不符 2 个字段 → controls(应为 array), count（不影响返回，仅提示；声明见该工具的 output.schema）',
  );
});
