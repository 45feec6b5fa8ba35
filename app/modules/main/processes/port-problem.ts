// Whether a local engine can be reached.
import { connect } from 'node:net';
import { messageOf } from '../../../common/error-text';

const CONNECT_MS = 3000;

/** Why nothing on this machine takes connections at a port; empty when something does. */
export function portProblem(port: number): Promise<string> {
  return new Promise(resolve => {
    const end = (problem: string) => {
      socket.destroy();
      resolve(problem);
    };
    const socket = connect({ port, host: '127.0.0.1', timeout: CONNECT_MS }, () => end(''));
    socket.once('error', error => end(`连接失败: ${messageOf(error)}`));
    socket.once('timeout', () => end('连接超时'));
  });
}
