// PowerShell's own parser finds the commands and arguments that our reader finds, and lines do what we take them for.
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runChild } from '../../../../../app/modules/main/processes/run-child';
import { readPowerShell } from '../../../../../app/modules/main/shell-tool/danger/read-powershell';
import { UnreadableLine } from '../../../../../app/modules/main/shell-tool/danger/syntax-tree';
import { _checkDangerous } from '../../../../../app/modules/main/tools/exec';
import { realPowerShell } from '../../../../real-powershell';

const PARSE = `
[Console]::InputEncoding = [Console]::OutputEncoding = [Text.Encoding]::UTF8
$all = foreach ($line in [Console]::In.ReadToEnd() | ConvertFrom-Json) {
  $errors = $null
  $tree = [Management.Automation.Language.Parser]::ParseInput($line, [ref]$null, [ref]$errors)
  $commands = $tree.FindAll({ $args[0] -is [Management.Automation.Language.CommandAst] }, $true)
  @{ refused = $errors.Count -gt 0; commands = @($commands | ForEach-Object { ,@($_.CommandElements.Extent.Text) }) }
}
ConvertTo-Json -Compress -Depth 4 @($all)`;

/** Hands the lines to a script, and answers what it says of them. */
async function ask(script: string, input: string[], cwd?: string): Promise<unknown> {
  const program = join(realPowerShell!, 'powershell');
  const run = await runChild(program, ['-NoProfile', '-Command', script], {
    input: JSON.stringify(input),
    cwd,
    utf8: true,
  });
  expect(run).toMatchObject({ code: 0 });
  return JSON.parse(run.stdout);
}

interface Parsed {
  refused: boolean;
  commands: string[][];
}

/** Each command with its words as they stand in the line, wherever it stands in the tree. */
function commandsIn(tree: unknown): string[][] {
  if (typeof tree !== 'object' || tree === null) return [];
  const { program, args } = tree as { program?: { written: string }; args?: { written: string }[] };
  const own = program && args ? [[program, ...args].map(({ written }) => written)] : [];
  return [...own, ...Object.values(tree).flatMap(commandsIn)];
}

const [, powershell = ''] = readFileSync(join(__dirname, 'command-lines.txt'), 'utf8').split('\n## ');
const lines = powershell
  .split('\n')
  .flatMap(row => (row.startsWith('//') ? [] : (/ {2,}(.*)/s.exec(row)?.[1] ?? [])));

it.skipIf(!realPowerShell)('reads each command line as PowerShell does', async () => {
  const written = lines.map(line => line.replaceAll('⏎', '\n'));
  const parsed = (await ask(PARSE, written)) as Parsed[];
  expect(parsed).toHaveLength(written.length);
  const inOrder = (commands: string[][]) => commands.map(words => words.join(' ¦ ')).sort();
  const differing = written.flatMap((line, at) => {
    if (parsed[at]!.refused) return [];
    let ours: string[];
    try {
      ours = inOrder(commandsIn(readPowerShell(line)));
    } catch (error) {
      if (!(error instanceof UnreadableLine)) throw error;
      ours = ['unreadable'];
    }
    const theirs = inOrder(parsed[at]!.commands);
    return theirs.join('\n') === ours.join('\n') ? [] : [{ line, ours, theirs }];
  });
  expect(differing).toEqual([]);
});

/** Each changes `../other` in a way of its own. */
const CHANGING = [
  "[pscustomobject]@{名称='x'} | Export-Csv ../other/new",
  'Set-Content -V x ../other/new',
  'Copy-Item -de ../other a.txt',
  "'x' | Out-File –FilePath ../other/new",
  '$alias:x = "Remove-Item"; x ../other/old',
  'Set-Item alias:x Remove-Item; x ../other/old',
  '$function:x = { Remove-Item $args }; x ../other/old',
  "$PSDefaultParameterValues['Out-File:FilePath'] = '../other/new'; 'x' | Out-File",
  "$ExecutionContext.InvokeCommand.InvokeScript('Remove-Item ../other/old')",
  "[Diagnostics.Process]::Start('rm', '../other/old').WaitForExit()",
];

const RUN = `
[Console]::InputEncoding = [Console]::OutputEncoding = [Text.Encoding]::UTF8
$changed = foreach ($line in [Console]::In.ReadToEnd() | ConvertFrom-Json) {
  Remove-Item ../other/*
  Set-Content ../other/old 1
  & ([scriptblock]::Create($line)) | Out-Null
  $PSDefaultParameterValues.Clear()
  if ("$(Get-ChildItem ../other -Name)" -ne 'old') { $line }
}
ConvertTo-Json -Compress @($changed)`;

it.skipIf(!realPowerShell || process.platform === 'win32')(
  'asks about what PowerShell does outside of the workspace',
  async () => {
    const root = mkdtempSync(join(tmpdir(), 'lines-'));
    const workspace = join(root, 'ws');
    for (const name of ['ws', 'other']) mkdirSync(join(root, name));
    writeFileSync(join(workspace, 'a.txt'), '');
    const asked = CHANGING.filter(line => _checkDangerous(line, 'workspace-write', workspace).approval);
    expect(asked).toEqual(CHANGING);
    expect(await ask(RUN, CHANGING, workspace)).toEqual(CHANGING);
  },
);
