/*
 * Compares an old tool with its rewritten version and expects a list of what got lost: parameters,
 * returned fields, exposed functions and the mark of the tool kit. Returned fields are inferred
 * from source text in `__source`, not from a call, so the fixtures only need code that looks
 * right.
 */
import { expect, it } from 'vitest';
import { checkMigration } from '../../../../app/modules/main/tools/tool-migrate';
import { defineTool } from '../../../../app/modules/main/tools/tool-sdk';

const oldTool = {
  schema: { parameters: { properties: { path: {}, depth: {} } } },
  run() {},
  _scan() {},
  __source: `run(params) {
    if (!params.path) return { success: false, error: 'no path' };
    return { success: true, entries, 'cwd': here,
      total: entries.length };
  }`,
};

it('names what a moved tool has lost', () => {
  // An assignment such as `out.entries =` counts as a returned field, whereas the comparison
  // `a.cwd == b` does not, so `cwd` is still reported as lost.
  const newTool = {
    schema: { parameters: { properties: { path: {} } } },
    __source: 'out.entries = []; a.cwd == b;',
  };
  expect(checkMigration(oldTool, newTool)).toMatchObject({
    ok: false,
    issues: [
      'schema 参数丢了：depth',
      'run() 返回的顶层字段可能丢了：cwd（静态推断，请真调确认）',
      'run() 返回的顶层字段可能丢了：total（静态推断，请真调确认）',
      '外露函数丢了：_scan（别的文件在 require 它）',
      '新工具没有模具标记（可能没走 defineTool）',
    ],
    oldTopKeys: ['entries', 'cwd', 'total'],
    newTopKeys: ['entries'],
  });
});

it('finds nothing amiss with a tool of the kit that kept everything', () => {
  const tool = defineTool({
    name: 'scan',
    description: 'Looks through a folder, one level after another, for the tests.',
    parameters: { type: 'object', properties: { path: {}, depth: {} } },
    risk: 'safe',
    run: () => ({ success: true }),
  });
  const __source = 'return { entries, cwd, total }';
  // `Object.assign` extends the tool itself. A spread copy would drop the mark that `defineTool`
  // leaves off the enumerable keys, and the check would complain.
  const newTool = Object.assign(tool, { _scan() {}, __source });
  expect(checkMigration(oldTool, newTool as never)).toMatchObject({ ok: true, newExports: ['_scan'] });
  expect(checkMigration(oldTool).issues).toHaveLength(6);
});
