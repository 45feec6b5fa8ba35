// PowerShell's own parser finds the commands and arguments that our reader finds.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { readPowerShell } from '../../../../../app/modules/main/shell-tool/danger/read-powershell';
import { UnreadableLine } from '../../../../../app/modules/main/shell-tool/danger/syntax-tree';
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

it.skipIf(!realPowerShell)('reads each command line as PowerShell does', () => {
  const written = lines.map(line => line.replaceAll('⏎', '\n'));
  const program = join(realPowerShell!, 'powershell');
  const output = execFileSync(program, ['-NoProfile', '-Command', PARSE], {
    input: JSON.stringify(written),
    encoding: 'utf8',
    // Its console would come up over the windows of other tests.
    windowsHide: true,
  });
  const parsed: Parsed[] = JSON.parse(output);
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
