// A disk without room: files can still be made, but stay empty.
const fs = require('node:fs');

for (const name of ['writeFileSync', 'appendFileSync']) {
  const write = fs[name];
  fs[name] = (file, data, ...options) => {
    write(file, '', ...options);
    if (data.length > 0) throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  };
}
