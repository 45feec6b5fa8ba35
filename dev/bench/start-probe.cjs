// Loaded into the program before its own code: notes every log line and every stretch in which the event loop stood
// still, and closes the main window when its page has loaded.
const fs = require('node:fs');

// The stand-in for Electron loads this when it opens its first window; the real one has nothing of the kind.
require('playwright-core');

const TICK_MS = 5;
const { appendFileSync } = fs;
const report = entry => appendFileSync(process.env.PROBE_REPORT, `${JSON.stringify(entry)}\n`);

let lastTick = performance.now();
let lastWork = process.cpuUsage();
setInterval(() => {
  const now = performance.now();
  const { user, system } = process.cpuUsage(lastWork);
  // On a busy machine the program also waits for its turn: only time that it worked counts.
  const stood = Math.min(now - lastTick - TICK_MS, (user + system) / 1000);
  if (stood > TICK_MS) report({ at: now, stood });
  lastTick = now;
  lastWork = process.cpuUsage();
}, TICK_MS).unref();

fs.appendFileSync = (file, text, ...rest) => {
  report({ at: performance.now(), line: String(text) });
  if (String(text).includes('页面加载完成 (')) setImmediate(closeMainWindow);
  return appendFileSync(file, text, ...rest);
};

function closeMainWindow() {
  for (const window of require('electron').BrowserWindow.getAllWindows()) window.close();
}
