// Everything is downloaded from the server that LOCAL_SOURCES names, where each host is a folder, with the checksums
// that LOCAL_CHECKSUMS gives.
const { join } = require('node:path');

const settings = require(join(process.env.HOME, 'dist', 'app', 'settings.js'));
for (const [name, value] of Object.entries(settings)) {
  if (typeof value !== 'string') continue;
  settings[name] = value.replace('https://', `${process.env.LOCAL_SOURCES}/`);
}
for (const [end, list] of Object.entries(settings.CHECKSUM_LISTS)) {
  settings.CHECKSUM_LISTS[end] = list.replace('https://', `${process.env.LOCAL_SOURCES}/`);
}
Object.assign(settings.CHECKSUMS, JSON.parse(process.env.LOCAL_CHECKSUMS));
