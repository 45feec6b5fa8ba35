// Windows gives a new file the access rights of its folder. One that takes another's place must not be open to more
// people than that one was.
import { attempt } from '../../../common/attempt';

/** The part of a file's security descriptor that says who may do what. */
const DACL = 4;
const MAX_BYTES = 65_536;
/** In the descriptor's control bits: rights came from the folder, and are to count as such when they are set. */
const INHERITED = 0x400;
const INHERIT = 0x100;

type SecurityCall = (file: string, part: number, descriptor: Buffer, ...rest: unknown[]) => boolean;
let calls: { read: SecurityCall; write: SecurityCall } | undefined;

function loadCalls() {
  // Loaded late: only Windows has the library.
  const { load } = require('koffi') as typeof import('koffi');
  const library = load('advapi32.dll');
  const declare = (declaration: string) => library.func(declaration) as unknown as SecurityCall;
  return {
    read: declare(
      'bool __stdcall GetFileSecurityW(str16 file, uint part, _Out_ uint8_t *descriptor, uint size, _Out_ uint *needed)',
    ),
    write: declare('bool __stdcall SetFileSecurityW(str16 file, uint part, uint8_t *descriptor)'),
  };
}

export function copyAccessRights(from: string, to: string): void {
  if (process.platform !== 'win32') return;
  attempt(() => {
    calls ??= loadCalls();
    const { read, write } = calls;
    const [wanted, present] = [from, to].map(file => {
      const descriptor = Buffer.alloc(MAX_BYTES);
      return read(file, DACL, descriptor, MAX_BYTES, [0]) ? descriptor : undefined;
    });
    if (!wanted || !present || wanted.equals(present)) return;
    const control = wanted.readUInt16LE(2);
    if (control & INHERITED) wanted.writeUInt16LE(control | INHERIT, 2);
    write(to, DACL, wanted);
  });
}
