// Reads the address of a git remote: whose place it is, and how to name it to people.
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, posix, win32 } from 'node:path';

interface Kind {
  type: string;
  label: string;
  advice: string;
}

const LOCAL: Kind = { type: 'local', label: '本机路径', advice: '代码不会离开这台电脑。' };
const OWN_SERVER: Kind = {
  type: 'own_server',
  label: '自己的服务器',
  advice: '这台服务器在你的 SSH 配置里有名字。',
};
const LAN: Kind = { type: 'lan', label: '局域网', advice: '代码只会到内网里的另一台机器。' };
const CODE_HOST: Kind = {
  type: 'code_host',
  label: '代码托管平台',
  advice: '请确认这个仓库属于你或你的团队。',
};
const UNKNOWN: Kind = { type: 'unknown', label: '未识别', advice: '请确认这个地址属于你，再让代码推过去。' };

const CODE_HOSTS = ['github.com', 'gitlab.com', 'gitee.com', 'bitbucket.org', 'codeberg.org', 'coding.net'];
/**
 * There is no `i` flag, so hosts must arrive in lower case, as `parse` and `sshHostOf` return
 * them. Of the 172 range, only 172.16 to 172.31 match.
 */
const LAN_HOST =
  /^(localhost|127(\.\d+){3}|10(\.\d+){3}|192\.168(\.\d+){2}|172\.(1[6-9]|2\d|3[01])(\.\d+){2}|\[::1\]|.+\.(local|lan))$/;

interface Address {
  host: string;
  path: string;
}

/** Nothing for a folder of this machine. */
function parse(url: string): Address | undefined {
  // Network shares must be tested first, because `//nas/code` also counts as an absolute path and
  // would pass for a local folder. Here it gives host `nas` and path `code`.
  const share = /^(?:\\\\|\/\/)([^\\/]+)[\\/]?(.*)$/.exec(url);
  if (share) return { host: share[1]!.toLowerCase(), path: share[2]! };
  // Both path flavours are checked on every platform. Without the Windows one, `C:/work` would fit
  // the `host:path` form below, with `c` as its host.
  if (
    /^file:/i.test(url) ||
    posix.isAbsolute(url) ||
    win32.isAbsolute(url) ||
    /^\.{1,2}([\\/]|$)/.test(url)
  ) {
    return undefined;
  }
  const address =
    /^[a-z][\w+.-]*:\/\/(?:[^/]*@)?(\[[^\]]*\]|[^/:]*)(?::\d+)?\/*(.*)$/i.exec(url) ??
    /^(?:[^/:]*@)?(\[[^\]]*\]|[^/:]+):(.*)$/.exec(url);
  // Text that fits neither form keeps an empty host, which `kindOf` reports as unknown rather than
  // local.
  return { host: (address?.[1] ?? '').toLowerCase(), path: address?.[2] ?? url };
}

export const guessType = (url: unknown): Kind => kindOf(parse(String(url ?? '').trim()));

function kindOf(address: Address | undefined): Kind {
  if (!address) return LOCAL;
  const named = sshHostOf(address.host);
  const host = named ?? address.host;
  // The real host decides before the alias does: an SSH name that leads to `github.com` is a code
  // host, and only a name leading to none of the known places is the user's own server.
  if (LAN_HOST.test(host)) return LAN;
  // The added dot lets `ssh.github.com` through but not `notgithub.com`.
  if (CODE_HOSTS.some(known => host === known || host.endsWith(`.${known}`))) return CODE_HOST;
  return named ? OWN_SERVER : UNKNOWN;
}

/** For display only: what is allowed goes by the address as written. */
export function humanizeUrl(url: string) {
  const address = parse(url);
  const { type: kind, label } = kindOf(address);
  if (!address) return { human: `${label} ${url}`, kind, note: '', viaAlias: '', host: '' };
  const named = sshHostOf(address.host);
  const host = named ?? address.host;
  return {
    human: `${label} ${host} · ${address.path.replace(/\.git\/?$/, '')}`,
    kind,
    note: named ? `通过 SSH 别名 ${address.host} 连到 ${named}` : '',
    viaAlias: named ? address.host : '',
    host,
  };
}

/** The machine behind a name that the user has given in the SSH configuration. */
function sshHostOf(alias: string): string | undefined {
  const file = join(homedir(), '.ssh', 'config');
  if (!alias || !existsSync(file)) return undefined;
  let applies = false;
  for (const line of readFileSync(file, 'utf8').split('\n')) {
    const [, keyword = '', value = ''] = /^\s*(\w+)(?:\s+|\s*=\s*)(.*?)\s*$/.exec(line) ?? [];
    if (/^(host|match)$/i.test(keyword)) {
      // Names are compared literally, so a `Host *` block never applies. Each new `Host` or
      // `Match` ends the block before it.
      applies = /^host$/i.test(keyword) && value.toLowerCase().split(/\s+/).includes(alias);
    }
    // The first `HostName` in a block that applies wins.
    if (applies && /^hostname$/i.test(keyword)) return value.toLowerCase();
  }
  return undefined;
}
