// Ids of the records that pages keep on this machine: each names a file.
import { nameFault } from '../files/file-name';

/** One that no file can carry is refused and never altered: two records must not meet in one file. */
export function idOf(value: unknown): string {
  const id = typeof value === 'number' ? String(value) : value;
  const isName = typeof id === 'string' && /^[\w.-]+$/.test(id) && id !== '.' && id !== '..';
  if (!isName || nameFault(`${id}.json`)) {
    throw new Error(
      `id 不合规（只能用字母、数字、下划线、连字符和点）: ${String(value ?? '空').slice(0, 80)}`,
    );
  }
  return id;
}
