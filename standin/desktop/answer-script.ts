// Answers one of the program's own scripts. Its first line, a comment, is its name; its data is in the environment.
import { answerScript } from './answers';

console.log(answerScript(process.argv[2]!, process.env));
