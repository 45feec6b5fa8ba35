// Request channels: the whitelist of push destinations.
import { existsSync, statSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import type { ChannelRegistry } from '../../../channels';
import { messageOf } from '../../../common/error-text';

export function register(_channels: ChannelRegistry): void {}

export type CheckedRoot = { ok: true; real: string } | { ok: false; error: string };

/** A page reaches folders only that have a brain. */
export function _validateRoot(root: unknown): CheckedRoot {
  const fail = (error: string): CheckedRoot => ({ ok: false, error });
  try {
    const path = String(root ?? '').trim();
    if (!path) return fail('缺少项目路径');
    if (!isAbsolute(path)) return fail('项目路径必须是绝对路径');
    const status = statSync(path, { throwIfNoEntry: false });
    if (!status) return fail(`项目路径不存在: ${path}`);
    if (!status.isDirectory()) return fail('项目路径不是目录');
    if (!existsSync(join(path, '.vqr'))) {
      return fail('该项目未接入共享大脑（缺少 .vqr/ 目录）—— 请先在驾驶舱完成接入');
    }
    return { ok: true, real: resolve(path) };
  } catch (error) {
    return fail(`校验项目路径失败: ${messageOf(error)}`);
  }
}
