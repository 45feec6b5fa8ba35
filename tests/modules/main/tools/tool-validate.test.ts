/*
 * Checks the two validators behind tool definitions: one compares call parameters with a
 * JSON-schema-like description, the other judges the definition itself. Parameter findings are
 * records that `formatErrors` turns into lines, and `assertParameters` raises the same findings as
 * one error. The expected texts are compared whole, so both the wording and the order of the
 * findings are part of what is kept.
 */
import { describe, expect, it } from 'vitest';
import {
  assertParameters,
  formatErrors,
  validateParameters,
  validateToolSpec,
} from '../../../../app/modules/main/tools/tool-validate';

/**
 * `maximum` is declared but not enforced: the first case passes 11 against a limit of 10 and
 * expects no finding.
 */
const schema = {
  type: 'object',
  properties: {
    path: { type: 'string' },
    count: { type: 'integer', maximum: 10 },
    ratio: { type: 'number' },
    level: { type: 'string', enum: ['low', 'high'] },
    options: { type: 'object', properties: { mode: { type: 'string' } } },
    files: { type: 'array', items: { type: 'object', properties: { name: { type: 'string' } } } },
  },
  required: ['path'],
  additionalProperties: false,
};

describe('validateParameters', () => {
  // Null counts as not given, which is fine for `count` and a fault for `path`. A whole number
  // such as 3 also fits `number`. In `files`, the empty first record passes because `name` is
  // optional there, so only index 1 is reported. `JSON.parse` makes `__proto__` an ordinary own
  // key, whereas a literal would set the prototype and lend the record a `path`.
  it.each([
    ['fitting values', { path: 'a', count: 11, ratio: 3, level: 'low', files: [{ name: 'x' }] }, ''],
    ['an optional parameter that is null', { path: 'a', count: null }, ''],
    ['a required parameter that is null', { path: null }, '· 缺少必填参数「path」（应传 string）'],
    [
      'a fraction for an integer',
      { path: 'a', count: 2.5 },
      '· 参数「count」类型不对：应传 integer，实际是 number',
    ],
    ['a value outside the list', { path: 'a', level: 'mid' }, '· 参数「level」只能是 low|high，实际是 mid'],
    [
      'wrong types further down',
      { path: 'a', options: { mode: 1 }, files: [{}, { name: [] }] },
      '· 参数「options.mode」类型不对：应传 string，实际是 integer\n· 参数「files[1].name」类型不对：应传 string，实际是 array',
    ],
    [
      'names that every record inherits',
      JSON.parse('{"constructor": 1, "__proto__": {"path": "a"}}'),
      '· 缺少必填参数「path」（应传 string）\n· 多传了参数「constructor」（本工具不认它）\n· 多传了参数「__proto__」（本工具不认它）',
    ],
    ['a list in place of the record', ['a'], '· 参数「(root)」类型不对：应传 object，实际是 array'],
  ])('words %s', (_case, value, lines) => {
    expect(formatErrors(validateParameters(schema, value))).toBe(lines);
  });

  it('raises on request, with the findings', () => {
    // The error carries the raw findings beside the text, so a caller can use path and types
    // without parsing the message.
    expect(() => assertParameters(schema, {}, 'ls')).toThrow(
      expect.objectContaining({
        code: 'TOOL_PARAM_INVALID',
        message: '工具「ls」参数不合规：\n· 缺少必填参数「path」（应传 string）',
        violations: [{ message: '必填参数没传', path: 'path', expected: 'string', actual: 'undefined' }],
      }),
    );
  });
});

describe('validateToolSpec', () => {
  // The description has 32 characters but exactly 30 once trimmed, the smallest length allowed.
  const valid = {
    name: 'ls2_a',
    description: ` ${'x'.repeat(30)} `,
    parameters: { type: 'object' },
    risk: 'safe',
    run() {},
  };

  // The padded 29-character description is 31 long untrimmed and still refused. An infinite
  // timeout is a positive number, yet not an accepted one. An empty name is reported as missing,
  // not as badly formed.
  it.each([
    [{}, []],
    [{ name: 'Ls' }, ['name「Ls」不合规：只能小写字母开头 + 小写字母/数字/下划线']],
    [{ name: 'a-b' }, ['name「a-b」不合规：只能小写字母开头 + 小写字母/数字/下划线']],
    [
      { description: ` ${'x'.repeat(29)} ` },
      ['description 太短（29 字符）—— 至少 30 字符，讲清"做什么/何时用/何时别用/返回什么"'],
    ],
    [{ timeoutMs: '5' }, ['timeoutMs 必须是正数（毫秒）']],
    [{ timeoutMs: Number.POSITIVE_INFINITY }, ['timeoutMs 必须是正数（毫秒）']],
    [
      { name: '', parameters: { type: 'array' }, risk: 'high', run: 1, concurrencySafe: 'yes' },
      [
        '缺 name（工具唯一名，snake_case）',
        'parameters.type 必须是 "object"',
        'risk「high」不合法：只能是 safe / write / danger',
        '缺 run()（工具的执行体，必须是函数）',
        'concurrencySafe 必须是 true / false',
      ],
    ],
  ])('%j', (change, violations) => {
    // Each row changes the valid definition in few places, so whatever is reported stems from that
    // change. `toEqual` also fixes the order of the findings.
    expect(validateToolSpec({ ...valid, ...change })).toEqual(violations);
  });

  it('tests nothing further when the definition is no record', () => {
    expect(validateToolSpec('ls')).toEqual(['工具定义必须是一个对象']);
  });
});
