// A network of the test file's own, in which the engines' real ports are free and nobody else's servers are found.
import { execFileSync } from 'node:child_process';
import koffi from 'koffi';

const CLONE_NEWNET = 0x40000000;

/** SIOCSIFFLAGS with IFF_UP. */
const LOOPBACK_UP =
  'import fcntl, socket, struct; fcntl.ioctl(socket.socket(), 0x8914, struct.pack("16sh", b"lo", 1))';

/** Answers whether it could be had: that takes the rights of an administrator. Children are in the same network. */
export function enterOwnNetwork(): boolean {
  const unshare = koffi.load(null).func('int unshare(int)');
  const hasEntered = unshare(CLONE_NEWNET) === 0;
  if (hasEntered) execFileSync('python3', ['-c', LOOPBACK_UP]);
  else console.warn('No network namespace without the rights of root: tests that need one are skipped.');
  return hasEntered;
}
