// How a helper talks: a line in, a line out, until its input ends.
import { createInterface } from 'node:readline';
import { messageOf } from '../../../app/common/error-text';

export const say = (line: string): void => void process.stdout.write(`${line}\n`);

export async function answerLines(answer: (line: string) => string | Promise<string>): Promise<void> {
  for await (const line of createInterface({ input: process.stdin })) {
    try {
      say(await answer(line));
    } catch (error) {
      say(`ERR|${messageOf(error)}`);
    }
  }
}
