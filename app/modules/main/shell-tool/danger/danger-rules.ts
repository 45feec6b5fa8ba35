// What the shell tool never runs, what it asks about, and the words for both. The code that judges by these tables is
// in danger-check.ts.
import type { Category } from '../../../../channels/tool-hub';
import type { Actions, Deletion } from './scope';
import { DRIVE, isWholeDrive } from './target';

/** For the user: what the agent tried, why it was stopped, and what to do instead. */
export interface Explanation {
  what: string;
  risk: string;
  how: string;
}

export interface DangerRule extends Explanation {
  label: string;
  breaks(actions: Actions): boolean;
  /** Judges the text of a line that can't be read. */
  text: RegExp;
}

/** Whether one of the programs is started, with such a word among its own. */
const starts =
  (program: RegExp, word?: RegExp) =>
  ({ calls }: Actions) =>
    calls.some(({ name, words }) => program.test(name) && (!word || words.some(each => word.test(each))));

/** Whether its own command comes first. */
const startsWith =
  (program: RegExp, command: RegExp) =>
  ({ calls }: Actions) =>
    calls.some(({ name, words: [first = ''] }) => program.test(name) && command.test(first));

const isRoot = ({ written }: Deletion) => /^\/+$/.test(written);
const isEmptying = ({ by }: Deletion) => /^(?:del|erase)$/.test(by);

/** Switches before a target, each perhaps with a value on the same line. */
const SWITCHES = String.raw`(?:[-/][\w:-]+\s+(?:[^\s"'#;&|/-][^\s"'#;&|]*[^\S\n]+)?){0,20}?`;

/** One of the commands with exactly this target, in quotes or not. The switch `--rm` of other programs deletes nothing. */
const deleting = (commands: string, target: string, condition = '') =>
  new RegExp(
    String.raw`(?<!--)\b(?:${commands})(?:\.exe)?${condition}\s+${SWITCHES}(["']?)${target}\1(?=[\s;&|)}]|$)`,
    'i',
  );

/** Somewhere among the arguments stands a switch such as -r, -rf or -Recurse. */
const RECURSIVE = String.raw`(?=[^;&|\n]{0,400}?\s-[a-z]*r)`;

/** Refused in every permission mode; the first match decides. */
export const _DANGER_CMD_RES: readonly DangerRule[] = [
  {
    label: '格式化磁盘（format）',
    breaks: starts(/^format$/, /^[a-z]:\\?$/i),
    text: /format\s+[a-z]:|(?<![-\w])format(?:\.com)?\s+(?:\/\S+\s+)*(["']?)[a-z]:\\?\1(?=[\s;&|)}]|$)/i,
    what: '把整块硬盘清空重做',
    risk: '这块盘上【所有文件都会永久消失】，包括系统、照片、文档，找不回来',
    how: '如果你确实要格式化磁盘，请自己在 Windows 里手动操作（这属于系统维护，不该由 AI 代做）',
  },
  {
    label: '磁盘分区操作（diskpart）',
    breaks: starts(/^diskpart$/),
    text: /\bdiskpart\b/i,
    what: '重新划分硬盘分区',
    risk: '分错会导致数据丢失或系统无法启动',
    how: '分区是有风险的手工活，请自己用磁盘管理工具操作',
  },
  {
    label: '递归强删整盘（del /f /s）',
    breaks: ({ deleted }) => deleted.some(each => isWholeDrive(each) && !isRoot(each) && isEmptying(each)),
    text: deleting('del|erase', DRIVE),
    what: '把一个整盘（不是某个文件夹）里的所有东西删掉',
    risk: '整盘内容永久消失，无法恢复',
    how: '如果只想删某个文件夹，请告诉我具体路径，我来删那一个',
  },
  {
    label: '递归强删整盘（rmdir /s）',
    breaks: ({ deleted }) => deleted.some(each => isWholeDrive(each) && !isRoot(each) && !isEmptying(each)),
    text: deleting('rmdir|rd|rm|ri|remove-item', DRIVE),
    what: '把一个整盘里的所有目录连根删掉',
    risk: '整盘内容永久消失，无法恢复',
    how: '如果只想删某个文件夹，请告诉我具体路径',
  },
  {
    label: '递归强删根目录（rm -rf /）',
    breaks: ({ deleted }) => deleted.some(isRoot),
    text: deleting('rm|ri|remove-item|rmdir|rd|del|erase', '/+', RECURSIVE),
    what: '删除整个系统的根目录',
    risk: '会把系统彻底毁掉，电脑将无法启动',
    how: '这个操作绝对不该执行。如果你要清理某个目录，请给我具体路径',
  },
  {
    label: '删除注册表项（reg delete）',
    breaks: startsWith(/^reg$/, /^delete$/i),
    text: /\breg(?:\.exe)?\s+["']?delete\b/i,
    what: '删除 Windows 注册表里的配置项',
    risk: '可能导致某些软件甚至系统无法正常启动',
    how: '改注册表建议你自己用「注册表编辑器」操作，并先备份',
  },
  {
    label: '关机/注销（shutdown/logoff）',
    breaks: starts(/^(?:shutdown|logoff|(?:stop|restart)-computer)$/),
    text: /\b(?:shutdown|logoff|(?:stop|restart)-computer)\b/i,
    what: '关闭电脑或注销当前用户',
    risk: '正在保存的文件可能丢失，别人可能正在用这台电脑',
    how: '如果你要关机，请自己点开始菜单关机（AI 不应该替你关电脑）',
  },
  {
    label: '修改启动配置（bcdedit）',
    breaks: starts(/^bcdedit$/),
    text: /\bbcdedit\b/i,
    what: '修改电脑的启动引导设置',
    risk: '改错会导致电脑开不了机（蓝屏/进不去系统）',
    how: '启动配置属于系统维护，请自己操作或找专业人员',
  },
  {
    label: '删除卷影副本（vssadmin delete）',
    breaks: startsWith(/^vssadmin$/, /^delete$/i),
    text: /\bvssadmin(?:\.exe)?\s+["']?delete\b/i,
    what: '删除系统的备份还原点',
    risk: '出问题时就没有还原点可恢复了',
    how: '建议保留还原点；如果你确定存储紧张，请自己在「系统保护」里清理',
  },
  {
    label: '擦除磁盘空闲空间（cipher /w）',
    breaks: starts(/^cipher$/, /^\/w/i),
    text: /\bcipher(?:\.exe)?\s+["']?\/w/i,
    what: '用随机数据反复擦写磁盘空闲区域',
    risk: '非常耗时（可能几小时），且期间磁盘很忙',
    how: '只在"要彻底抹掉已删文件痕迹"时才需要，请自己确认后操作',
  },
  {
    label: '删除系统账户（net user /delete）',
    breaks: actions => starts(/^net1?$/, /^\/del/i)(actions) || starts(/^remove-localuser$/)(actions),
    text: /\bnet1?(?:\.exe)?\s+user\s+(?:(?:"[^"\n]*"|[^\s"]+)\s+){0,9}?\/delete\b|\bremove-localuser\b/i,
    what: '删除一个 Windows 用户账户',
    risk: '该账户的所有文件和个人设置会一并删除',
    how: '删账户请自己在「设置 → 账户」里操作',
  },
  {
    label: '禁用安全中心（Set-MpPreference）',
    breaks: starts(/^(?:set|add)-mppreference$/, /^-disable/i),
    text: /\b(?:Set|Add)-MpPreference\b(?:(?!MpPreference).)*-Disable/i,
    what: '关闭 Windows 自带的杀毒/安全防护',
    risk: '电脑将失去实时保护，容易被病毒感染',
    how: '如果杀毒软件误拦了某个文件，建议加白名单而不是关闭防护',
  },
];

export const _PLAIN_SENSITIVE: Explanation = {
  what: '往系统目录里写文件（如 C:\\Windows、Program Files）',
  risk: '可能破坏系统组件，导致某些功能甚至开机异常',
  how: '建议把文件写到桌面或「VQR产物」目录；确需写系统目录请自己手动操作',
};

export const _PLAIN_GENERIC: Explanation = {
  what: '执行一个可能损坏系统或数据的危险操作',
  risk: '可能造成文件永久丢失或系统无法启动',
  how: '这个操作已被拦下。如果确实需要，请你自己手动执行，或告诉我具体想做什么，我换个安全的做法',
};

export const PLAIN_READ_ONLY: Explanation = {
  what: '改文件（当前权限是「仅可查看」）',
  risk: '你选的是「仅可查看」，所以 AI 不应该改任何文件',
  how: '如果确实要改文件，请把权限级别改成「工作区内修改」或「完全权限」',
};

/** What the model is told. */
export const REFUSALS = {
  baseline: (label: string) =>
    `🚨 exec 拦截：检测到高危操作「${label}」。这类命令可能**不可逆地损坏系统或数据**，已被硬拦截。如果这是用户明确要求的，请告知用户该操作被安全策略拦截，请用户手动执行或说明具体需求后由用户决定；**不要尝试换写法绕过**（换命令、换引号、写脚本文件都会再次被拦）。`,
  systemFolder:
    '🚨 exec 拦截：检测到对**系统敏感目录**的写入操作（如 C:\\Windows、Program Files、System32、/etc、/boot）。这类目录被改动可能导致系统无法启动或安全问题，已被硬拦截。请把文件写到用户目录或当前产物目录；若确需写入系统目录，请告知用户手动处理。',
  readOnly:
    '🚨 exec 拦截：当前权限是「仅可查看」（read-only），**不能修改任何文件**。这是用户主动选择的保守设置，不是出错。请如实告知用户："当前是仅可查看模式，我不能改文件；如果要改，请把权限级别调高"。**不要尝试换写法绕过**。',
};

/** Folders of the system. Only these notations count, beside the short names of the same folders. */
export const _SENSITIVE_PATH_RE =
  /[a-z]:\\+(?:windows|program files|programdata|system volume information|progra~\d|system~\d)(?!\w)|\\system32(?!\w)|(?<![^\s"'=,;|&<>(])\/(?:etc\/(?:passwd|shadow|sudoers)|boot)\b/i;

/** The approval card of a write or a bulk delete, as far as it doesn't depend on the command. */
export const APPROVALS = {
  delete: {
    category: 'delete-many',
    label: '批量删除',
    logReason: '批量删除（待审批）',
    consequence: '删掉的文件不会进回收站，找不回来',
    alternative: '如果只是想整理，我可以改成移到「VQR产物\\归档」文件夹',
  },
  write: {
    category: 'write-outside',
    label: '工作区外',
    logReason: '工作区外写入（待审批）',
    consequence: '这个文件会落在产物目录之外，以后不好找；如果覆盖了同名文件还会丢原内容',
    alternative: '如果只是临时文件，我可以改放到产物目录里',
  },
} as const satisfies Record<string, { category: Category; [text: string]: string }>;
