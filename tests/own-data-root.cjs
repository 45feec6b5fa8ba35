// Keeps a test, or the program that it starts, from the data of an installed program: a development run would join
// the data folder at the root of the disk.
const fs = require('node:fs');
const { join, parse } = require('node:path');

const foreign = join(parse(process.cwd()).root, 'VQR');
const { existsSync } = fs;
fs.existsSync = path => !String(path).startsWith(foreign) && existsSync(path);
