// Makes bcryptprimitives.dll, which Debian's wine lacks and which programs in Go and Rust load at their start. It holds
// no code: its one function is forwarded to the random numbers that wine has.
const PLACE = 0x1000;
const EXPORTS = {
  library: 'bcryptprimitives.dll',
  name: 'ProcessPrng',
  forwardedTo: 'advapi32.SystemFunction036',
};
const HEADER_SIZE = 0x200;

/** The table of exports: its head, three lists of one entry each, and the texts that they point at. */
function exportSection() {
  const section = Buffer.alloc(0x200);
  const [addresses, names, ordinals] = [0x28, 0x2c, 0x30];
  let end = 0x40;
  const putText = text => {
    const place = PLACE + end;
    end += section.write(`${text}\0`, end, 'latin1');
    return place;
  };
  section.writeUInt32LE(putText(EXPORTS.library), 12);
  for (const [index, value] of [1, 1, 1, PLACE + addresses, PLACE + names, PLACE + ordinals].entries()) {
    section.writeUInt32LE(value, 16 + 4 * index);
  }
  section.writeUInt32LE(putText(EXPORTS.name), names);
  // An address within the section itself marks a forwarded function.
  section.writeUInt32LE(putText(EXPORTS.forwardedTo), addresses);
  return { section, size: end };
}

export function prngLibrary() {
  const { section, size } = exportSection();
  const header = Buffer.alloc(HEADER_SIZE);
  const [coff, optional, table] = [0x44, 0x58, 0x148];
  const put16 = (start, values) => {
    for (const [offset, value] of values) header.writeUInt16LE(value, start + offset);
  };
  const put32 = (start, values) => {
    for (const [offset, value] of values) header.writeUInt32LE(value, start + offset);
  };
  header.write('MZ', 'latin1');
  put32(0, [[0x3c, 0x40]]);
  header.write('PE\0\0', 0x40, 'latin1');
  // A library for 64 bits with one section.
  put16(coff, [
    [0, 0x8664],
    [2, 1],
    [16, table - optional],
    [18, 0x2022],
  ]);
  // Where it wishes to lie, how its parts are aligned, the Windows version, its size in memory and its header's size.
  put16(optional, [
    [0, 0x20b],
    [40, 6],
    [48, 6],
    [68, 2],
    [70, 0x100],
  ]);
  header.writeBigUInt64LE(0x6bcd00000n, optional + 24);
  put32(optional, [
    [32, 0x1000],
    [36, 0x200],
    [56, 0x2000],
    [60, HEADER_SIZE],
    [72, 0x100000],
    [80, 0x1000],
  ]);
  put32(optional, [
    [88, 0x100000],
    [96, 0x1000],
    [108, 16],
    [112, PLACE],
    [116, size],
  ]);
  header.write('.edata', table, 'latin1');
  put32(table, [
    [8, size],
    [12, PLACE],
    [16, section.length],
    [20, HEADER_SIZE],
    [36, 0x40000040],
  ]);
  return Buffer.concat([header, section]);
}
