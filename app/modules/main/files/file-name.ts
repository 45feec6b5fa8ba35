// Judges names by what Windows can hold. Node.js writes any of them, past the rules of Windows: such a file can't be
// opened or deleted by other programs, and one with a colon hides in another file.
import { parse } from 'node:path';

const DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9¹²³]) *(?:\.|$)/i;

const FAULTS: [RegExp, string][] = [
  [/[?*<>|"]/, '含有 ? * < > | " 中的字符，Windows 的文件名里不能用'],
  [DEVICE, '是 Windows 留给设备的名字'],
  [/:/, '含有冒号，Windows 会把内容藏进另一个文件里'],
  [/[. ]$/, '以点或空格结尾，其他程序将打不开也删不掉它'],
];

/** What is wrong with a name in the path, for the model; nothing when Windows can hold them all. */
export function nameFault(path: string): string | undefined {
  const names = path.slice(parse(path).root.length).split(/[\\/]/);
  for (const name of names) {
    const fault = !/^\.{0,2}$/.test(name) && FAULTS.find(([pattern]) => pattern.test(name));
    if (fault) return `「${name}」不能用作文件名：${fault[1]}。请换个名字再试。`;
  }
  return undefined;
}
