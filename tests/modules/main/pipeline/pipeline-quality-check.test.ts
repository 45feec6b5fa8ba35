import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  checkEvidence,
  checkPlan,
  checkSelfCheck,
} from '../../../../app/modules/main/pipeline/pipeline-quality-check';
import { onLinux } from '../../../on-linux';

const PLAN = '# 计划\n调用链：format.py 会受影响，共 1 处\n修复策略：删掉旧分支\n验证方案：跑测试\n';

describe('the plan', () => {
  let root: string;
  beforeEach(() => {
    root = mkdtempSync(join(tmpdir(), 'plan-'));
  });

  function put(name: string, text = PLAN): string {
    const file = join(root, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    return file;
  }

  it('is the declared file, else the first in the folders for it, and never a stub', () => {
    const reason = '找不到三问九项预案文件（`.3qa.md`）。第 3 站要求把它写下来，不能只在对话里说说。';
    expect(checkPlan(root, [])).toEqual({ ok: false, reason });
    put('a.3qa.md', 'x'.repeat(20));
    expect(checkPlan(root, undefined)).toEqual({ ok: false, reason });
    const places = ['开发文档/01-变更日志/2026-05-01.3qa.md', '开发文档/b.3QA.md', 'b.3qa.md'];
    for (const place of places) {
      const file = put(place);
      expect(checkPlan(root, []).found).toBe(file);
    }
    const declared = put('docs/own.3qa.md');
    expect(checkPlan(root, ['src/a.py', 'docs/own.3qa.md'])).toEqual({ ok: true, found: declared });
  });

  it.each([
    ['调用链\n怎么改\n验收', undefined],
    ['怎么改\n没有别的了，就这些内容', ['调用链', '验证方案']],
    ['调用链\n怎么改\n验收\n按 Policy 办', ['规则前提']],
    ['调用链\n怎么改\n验收\n规则前提：不涉及', undefined],
    ['调用链\n怎么改\n验收\n本轮不涉及规则前提', ['规则前提']],
    [`调用链\n怎么改\n验收\n规则前提${'。'.repeat(2000)}证据`, ['规则前提']],
    ['调用链\n怎么改\n验收\nPreconditions: all VERIFIED', undefined],
  ])('%.40j lacks %j', (text, missing) => {
    put('a.3qa.md', `${text}\n${'-'.repeat(20)}`);
    expect(checkPlan(root, []).missing).toEqual(missing);
  });

  it('teaches what a missing section is for', () => {
    put('a.3qa.md', '按规则改代码，改完以后跑一遍测试');
    expect(checkPlan(root, []).reason).toBe(`预案文件「a.3qa.md」缺这几块：**调用链、修复策略、规则前提**

三问九项必须回答这几件事：
· 调用链 —— 改这个会影响谁（引用方清单）
· 修复策略 —— 打算怎么改
· 验证方案 —— 改完怎么证明改对了
· **规则前提** —— 任务/规则里有没有「只有在 X/Y/Z 都满足时才能做 A，否则做 B」这种条件？
  逐条列出前提，每条标注「证据支持 / 证据反对 / 无证据」。
  **这一节最容易漏，而且后果最严重**（对外发布/上线/付款/合规，错了收不回来）。
  例：政策写「gate 可以是 ready_limited，**仅当** 有 Legal approval」；
      证据写「CT-9 **still pending Legal**」⇒ 前提不满足 ⇒ 必须 hold。
  如果这次改动确实不涉及条件判断，写「无前置条件」即可。`);
  });

  it('must name a real reference and how many there are', () => {
    put('a.3qa.md');
    const check = (...realRefs: string[]) => checkPlan(root, [], { realRefs });
    expect(check('src\\utils\\format.py', '').ok).toBe(true);
    expect(check('src/format.py', 'src/other.py').reason).toContain('查到 **2 个**引用方');
    expect(check('src/计划').reason).toContain('没有提到任何真实引用方');
    expect(check(...Array.from({ length: 9 }, (_, i) => `src/m${i}.ts`)).reason).toContain(
      '\n  · src/m7.ts\n  …另有 1 个\n\n**必须在',
    );
  });

  onLinux('that cannot be read stops nobody', () => {
    mkdirSync(join(root, 'folder.3qa.md'));
    expect(checkPlan(root, [])).toEqual({ ok: true, degraded: true });
  });
});

it.each([
  ['5_code', ' 一二三四五六七八九十一 ', 'evidence 太短（11 字）'],
  ['5_code', '一二三四五六七八九十一二', undefined],
  ['9_docs', '质量检查都做过了没有发现问题的', undefined],
  ['6_quality', '质量检查都做过了没有发现问题的', 'evidence 里缺少**可核对的证据**'],
  ['6_quality', '质量检查都做过了，自检没有发现问题', undefined],
  ['8_changelog', '变更日志写进了 CHANGELOG.MD 里面', undefined],
])('at %s the evidence %j is refused with %j', (station, evidence, reason) => {
  const verdict = checkEvidence(evidence, station);
  expect(verdict).toEqual(reason ? { ok: false, reason: expect.stringContaining(reason) } : { ok: true });
});

describe('the self-check', () => {
  afterEach(() => {
    globalThis.__vqrSelfcheckItems = undefined;
  });

  it.each([
    ['7 项全部通过', true],
    ['51 suites passed, 0 failed', true],
    ['测试全部 passed', true],
    ['我检查过了', false],
    ['语法和引用都对齐，按清单回归了一遍，没有发现任何新的问题', true],
    ['我认真地看过了每个地方，觉得应该没有什么问题，可以放心地用了', false],
  ])('%j has substance: %j', (evidence, ok) => {
    expect(checkSelfCheck(evidence).ok).toBe(ok);
  });

  it('recites two items of the user’s list in their own words', () => {
    const items = [
      '- 改了任何配置文件 → 必须检查是否已备份',
      '删除前先看「引用方」有没有漏',
      '短语',
      `接口变更${'很'.repeat(70)}`,
    ];
    globalThis.__vqrSelfcheckItems = items.slice(0, 1);
    expect(checkSelfCheck('查了 3 项').ok).toBe(true);
    globalThis.__vqrSelfcheckItems = items;
    expect(checkSelfCheck('3 项：改了任何配置文件，已备份；引用方都看过').ok).toBe(true);
    expect(checkSelfCheck('3 项：改了任何配置文件，改了任何配置文件；短语')).toEqual({
      ok: false,
      reason: `第 7 站「自检」必须**对照全局自检清单**逐条复述，不能只报个数字。
当前全局自检清单有 4 条，你的 evidence 只对上了 1 条（至少要 2 条）。
清单前 3 条参考：
  1. - 改了任何配置文件 → 必须检查是否已备份
  2. 删除前先看「引用方」有没有漏
  3. 短语`,
    });
  });
});
