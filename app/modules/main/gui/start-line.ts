// The command line that starts what the agent names: a program, a file or a web address. It never holds a second
// command, whatever the agent writes.

/** The names that the agent uses for common programs. */
export const KNOWN_APPS: ReadonlyMap<string, string> = new Map([
  ['wechat', 'start "" "C:\\Program Files\\Tencent\\WeChat\\WeChat.exe"'],
  ['weixin', 'start "" "C:\\Program Files\\Tencent\\WeChat\\WeChat.exe"'],
  ['qq', 'start "" "C:\\Program Files\\Tencent\\QQNT\\QQ.exe"'],
  ['chrome', 'start chrome'],
  ['edge', 'start msedge'],
  ['firefox', 'start firefox'],
  ['excel', 'start excel'],
  ['word', 'start winword'],
  ['powerpoint', 'start powerpnt'],
  ['ppt', 'start powerpnt'],
  ['notepad', 'start notepad'],
  ['calculator', 'start calc'],
  ['calc', 'start calc'],
  ['cmd', 'start cmd'],
  ['explorer', 'start explorer'],
  ['fileexplorer', 'start explorer'],
  ['vscode', 'start code'],
  ['code', 'start code'],
  ['wps', 'start wps'],
  ['wps_word', 'start wps'],
  ['wps_excel', 'start et'],
  ['wps_ppt', 'start wpp'],
  ['dingtalk', 'start dingtalk:'],
  ['feishu_fe', 'start feishu:'],
  ['lark', 'start feishu:'],
  ['telegram', 'start telegram:'],
  ['slack', 'start slack:'],
]);

export const isAddress = (app: string): boolean => /^(https?:\/\/|www\.)/i.test(app);
const FILE = /[\\/]|\.exe$/;

export interface StartLine {
  /** As a person would write it. */
  line: string;
  /** The same for cmd; missing when a part of it would be more than an argument. */
  safe?: string;
}

export function startLine(app: string, args: string): StartLine {
  const known = isAddress(app) ? undefined : KNOWN_APPS.get(app.toLowerCase());
  const isFile = !known && (isAddress(app) || FILE.test(app));
  const start = known ?? (isFile ? `start "" "${app}"` : `start ${app}`);
  const line = args ? `${start} ${args}` : start;
  const [file, open] = isFile ? [app, args] : ['', line];
  const isSafe = !/["\0\r\n]/.test(withVariables(file)) && !isMoreThanOne(withVariables(open));
  return isSafe ? { line, safe: withoutVariables(withVariables(line)) } : { line };
}

/** Between quotes cmd takes everything but a quote or a line break as text. */
const isMoreThanOne = (text: string) =>
  /[\0\r\n]/.test(text) || /[&|<>^]/.test(text.replace(/"[^"]*"?/g, ''));

/** What a variable holds counts like the rest, so it is put in here and not by cmd. */
const withVariables = (text: string) =>
  text.replace(/%([^%:"]+)%/g, (whole, name: string) => process.env[name] ?? whole);

/** Whatever percent signs are left, cmd sees an empty variable behind each, and no other. */
const withoutVariables = (text: string) => text.replaceAll('%', '%%cd:~,%');
