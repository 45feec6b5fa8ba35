import { expect, it } from 'vitest';
import { _diagExecError } from '../../../../app/modules/main/shell-tool/failure-diagnosis';
import { _lastMeaningfulLine } from '../../../../app/modules/main/shell-tool/failure-reason';

const NODE = `node:internal/modules/cjs/loader:1210
  throw err;
  ^

Error: Cannot find module './lib'
Require stack:
- C:\\work\\a.js
    at Module._resolveFilename (node:internal/modules/cjs/loader:1207:15)
    at node:internal/main/run_main_module:23:47 {
  code: 'MODULE_NOT_FOUND',
  requireStack: [ 'C:\\work\\a.js' ]
}

Node.js v20.20.2
`;

const NODE_PORT = `node:events:502
      throw er; // Unhandled 'error' event
      ^

Error: listen EADDRINUSE: address already in use 127.0.0.1:3000
    at Server.setupListenHandle [as _listen2] (node:net:1908:16)
Emitted 'error' event on Server instance at:
    at emitErrorNT (node:net:1944:8) {
  code: 'EADDRINUSE',
  port: 3000
}

Node.js v20.20.2
`;

const NPM = `npm error code E404
npm error 404 Not Found - GET https://registry.npmjs.org/nosuch
npm error 404
npm error 404 Note that you can also install from a
npm error 404 tarball, folder, http url, or git url.
npm error A complete log of this run can be found in: C:\\npm-cache\\_logs\\2026-01-01T00_00_00_000Z-debug-0.log
`;

const NPM_WORKSPACE = `Error: Command failed: node --check a.js
    at genericNodeError (node:internal/errors:984:15) {
  status: 1
}

Node.js v20.20.2
npm error Lifecycle script \`build\` failed with error:
npm error code 1
npm error path C:\\shop\\price
npm error workspace @shop/price@1.0.0
npm error location C:\\shop\\price
npm error command failed
npm error command C:\\Windows\\system32\\cmd.exe /d /s /c node build.mjs
`;

const NO_UPSTREAM = `fatal: The current branch x has no upstream branch.
To push the current branch and set the remote as upstream, use

    git push --set-upstream origin x

To have this happen automatically for branches without a tracking
upstream, see 'push.autoSetupRemote' in 'git help config'.
`;

const NO_REMOTE = `git@example.com: Permission denied (publickey).
fatal: Could not read from remote repository.

Please make sure you have the correct access rights
and the repository exists.
`;

const REJECTED = `To ../shop.git
 ! [rejected]        main -> main (fetch first)
error: failed to push some refs to '../shop.git'
hint: Updates were rejected because the remote contains work that you do not
hint: have locally.
`;

const TEST_RUN = `not ok 1 - total
# tests 1
# pass 0
# fail 1
# cancelled 0
# duration_ms 157.451949
npm notice
npm notice New minor version of npm available! 11.19.1 -> 11.21.3
`;

const POWERSHELL_7 = `gti: \x20
Line |
   2 |  gti status
     |  ~~~
     | The term 'gti' is not recognized as a name of a cmdlet, function, script file, or executable program.
Check the spelling of the name, or if a path was included, verify that the path is correct and try again.
`;

/** As Windows PowerShell breaks its lines, and ends them with a blank one. */
const ENGLISH = `Get-Item : Cannot find path 'C:\\work\\a folder\\with a long name\\nosuch.txt' because it does not
exist.
At line:2 char:1
+ Get-Item nosuch.txt
+ ~~~~~~~~~~~~~~~~~~~
    + CategoryInfo          : ObjectNotFound: (C:\\work\\a folde...me\\nosuch.txt:String) [Get-Item], ItemNotFoundExce
   ption
    + FullyQualifiedErrorId : PathNotFound,Microsoft.PowerShell.Commands.GetItemCommand
 
`;

const CHINESE = `gti : 无法将“gti”项识别为 cmdlet、函数、脚本文件或可运行程序的名称。请检查名称的拼写，如
果包括路径，请确保路径正确，然后再试一次。
所在位置 行:2 字符: 1
+ gti status 中文中文中文中文中文中文中文中文中文中文中文中文中文中文中文中
文中文 ...
+ ~~~
    + CategoryInfo          : ObjectNotFound: (gti:String) [], CommandNotFoundException
    + FullyQualifiedErrorId : CommandNotFoundException
 
`;

const CHINESE_GRAMMAR = `所在位置 行:2 字符: 4
+ ls && dir
+    ~~
标记“&&”不是此版本中的有效语句分隔符。
    + CategoryInfo          : ParserError: (:) [], ParentContainsErrorRecordException
    + FullyQualifiedErrorId : InvalidEndOfLine
 
`;

const DENIED = (reason: string) => `Set-Content : ${reason}
At line:2 char:1
+ Set-Content C:\\Windows\\a.txt x
+ ~~~~~~~~~~~~~~~~~~~~~~~~~~~~~~
    + CategoryInfo          : PermissionDenied: (C:\\Windows\\a.txt:String) [Set-Content], UnauthorizedAccessException
    + FullyQualifiedErrorId : GetContentWriterUnauthorizedAccessError,Microsoft.PowerShell.Commands.SetContentCommand
`;

it.each([
  ['Node.js', NODE, "Error: Cannot find module './lib'", ''],
  [
    'a server whose port is taken',
    NODE_PORT,
    'Error: listen EADDRINUSE: address already in use 127.0.0.1:3000',
    '',
  ],
  ['a test run', TEST_RUN, '# fail 1', ''],
  ['npm', NPM, 'npm error 404 Not Found - GET https://registry.npmjs.org/nosuch', ''],
  ['a script of an npm workspace', NPM_WORKSPACE, 'Error: Command failed: node --check a.js', ''],
  ['git', NO_UPSTREAM, 'fatal: The current branch x has no upstream branch.', ''],
  ['what follows on git', `${NO_UPSTREAM}error: no such task\n`, 'error: no such task', ''],
  ['a push that git refuses', REJECTED, '! [rejected]        main -> main (fetch first)', ''],
  ['a remote of git', NO_REMOTE, 'git@example.com: Permission denied (publickey).', ''],
  [
    'PowerShell 7',
    POWERSHELL_7,
    "The term 'gti' is not recognized as a name of a cmdlet, function, script file, or executable program.",
    '命令不存在',
  ],
  [
    'Windows PowerShell',
    ENGLISH,
    "Get-Item : Cannot find path 'C:\\work\\a folder\\with a long name\\nosuch.txt' because it does not exist.",
    '路径或文件不存在',
  ],
  [
    'Windows PowerShell in Chinese',
    CHINESE,
    'gti : 无法将“gti”项识别为 cmdlet、函数、脚本文件或可运行程序的名称。请检查名称的拼写，如果包括路径，请确保路径正确，然后再试一次。',
    '命令不存在',
  ],
  [
    'its grammar',
    CHINESE_GRAMMAR,
    '标记“&&”不是此版本中的有效语句分隔符。',
    '这台电脑的 PowerShell 是 5.1，不认识 && 和 ||',
  ],
  [
    'a refused access',
    DENIED("Access to the path 'C:\\Windows\\a.txt' is denied."),
    "Set-Content : Access to the path 'C:\\Windows\\a.txt' is denied.",
    '权限不足',
  ],
  [
    'a refused access in Chinese',
    DENIED('对路径“C:\\Windows\\a.txt”的访问被拒绝。'),
    'Set-Content : 对路径“C:\\Windows\\a.txt”的访问被拒绝。',
    '权限不足',
  ],
])('finds the reason and the cause in an error of %s', (_name, output, reason, cause) => {
  expect(_lastMeaningfulLine(output.replaceAll('\n', '\r\n'))).toBe(reason);
  const diagnosis = _diagExecError('command', '', output, 1);
  if (cause) expect(diagnosis).toMatch(`【失败诊断】${cause}`);
  else expect(diagnosis).toBe('');
});

const PULL = `From /srv/shop
 * [new branch]      prices     -> origin/prices
 * branch            main       -> FETCH_HEAD
   0282bf1..36ddb73  main       -> origin/main
 + a77d0c4...1f2e3d4 draft      -> origin/draft  (forced update)
`;

it.each([
  ['a pull', PULL],
  ['a switch', "Switched to a new branch '试验'\n[闸门] 通过（0/0）\n"],
])('takes nothing that went well for the reason: %s', (_name, output) => {
  expect(_lastMeaningfulLine(output)).toBe('');
  expect(_lastMeaningfulLine(`${output}fatal: bad object\n`)).toBe('fatal: bad object');
});

it.each([
  ['cmd', "'vite' 不是内部或外部命令，也不是可运行的程序", '\n或批处理文件。\n'],
  [
    'cmd in English',
    "'vite' is not recognized as an internal or external command,",
    '\noperable program or batch file.\n',
  ],
  ['Java', 'Caused by: java.io.IOException: no such table', '\n\tat A.main(A.java:3)\n\t... 3 more\n'],
  ['gcc', 'a.c:1:10: fatal error: x.h: No such file or directory', '\ncompilation terminated.\n'],
  [
    'pip',
    'ERROR: No matching distribution found for nosuch',
    `

[notice] A new release of pip is available: 23.2.1 -> 24.0
[notice] To update, run: python.exe -m pip install --upgrade pip
`,
  ],
  [
    "a package's own build",
    'error: Microsoft Visual C++ 14.0 or greater is required.',
    `
      [end of output]

  note: This error originates from a subprocess, and is likely not a problem with pip.
error: subprocess-exited-with-error

× Getting requirements to build wheel did not run successfully.
│ exit code: 1
╰─> See above for output.
`,
  ],
  [
    'pytest',
    'FAILED test_a.py::test_x - assert 1 == 2',
    '\n=================== 1 failed in 0.02s ====================\n',
  ],
  ['vitest', 'Tests  1 failed (1)', '\n   Start at  02:39:09\n   Duration  8.74s (transform 204ms)\n'],
  [
    'a compiler of .NET',
    "a.cs(1,1): error CS1002: ';' expected",
    '\n    0 Warning(s)\n    1 Error(s)\n\nTime Elapsed 00:00:01.90\n',
  ],
  [
    'Docker',
    'docker: Error response from daemon: pull access denied for shop.',
    "\nSee 'docker run --help'.\n",
  ],
  [
    'a locked repository',
    "fatal: Unable to create '/shop/.git/index.lock': File exists.",
    `

Another git process seems to be running in this repository, e.g.
an editor opened by 'git commit'. Please make sure all processes
are terminated then try again. If it still fails, a git process
may have crashed in this repository earlier:
remove the file manually to continue.
`,
  ],
])('finds the reason of %s before what follows on it', (_name, reason, rest) => {
  expect(_lastMeaningfulLine(reason + rest)).toBe(reason);
});
