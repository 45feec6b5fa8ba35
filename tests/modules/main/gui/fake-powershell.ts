// A PowerShell in whose place a test answers the lines that a script would get.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { putPrograms } from '../../../programs';

const SCRIPT = `#!/usr/bin/env node
const { appendFileSync, readFileSync } = require('node:fs');
const answers = () => JSON.parse(readFileSync(__dirname + '/answers.json', 'utf8'));
const say = text => text && process.stdout.write(text + '\\n');
appendFileSync(__dirname + '/starts.txt', process.argv.slice(2).join(' ') + '\\n');
if (answers().start === 'dies') process.exit(1);
say(answers().start);
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  appendFileSync(__dirname + '/asked.txt', line + '\\n');
  const answer = answers()[line] ?? answers()[line.split('|')[0]];
  if (answer === 'dies') process.exit(1);
  say(answer);
});`;

/** Answers by line or by its first field; `start` is said at the start, and "dies" ends the process. */
export function putPowershell(answers: Record<string, string>) {
  const folder = putPrograms({ powershell: SCRIPT });
  const lines = (file: string) => {
    const path = join(folder, file);
    return existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : [];
  };
  const setAnswers = (next: Record<string, string>) =>
    writeFileSync(join(folder, 'answers.json'), JSON.stringify(next));
  setAnswers(answers);
  return { setAnswers, asked: () => lines('asked.txt'), starts: () => lines('starts.txt') };
}
