// What it takes to join many clips into one film.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const CLIPS = 32;
const scripts = fileURLToPath(new URL('../../scripts/', import.meta.url));

/** Of all that a Python process starts, the largest one is ffmpeg. */
const JOIN = `
import json, resource, sys, time
sys.path.insert(0, sys.argv[1])
from bridge_process import Job, work_for
from bridge_video import concat
work_for(Job())
start = time.monotonic()
concat({"op": "concat", "clips": sys.argv[3:], "outDir": sys.argv[2]})
kibibytes = resource.getrusage(resource.RUSAGE_CHILDREN).ru_maxrss
with open(sys.argv[2] + "/report", "w") as report:
    json.dump({"seconds": time.monotonic() - start, "mebibytes": kibibytes / 1024}, report)`;

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-films-'));
  try {
    const clip = join(folder, 'clip.mp4');
    const source = 'testsrc2=size=1280x720:rate=30:duration=2';
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, '-pix_fmt', 'yuv420p', clip]);
    const clips = Array(CLIPS).fill(clip);
    execFileSync('python3', ['-c', JOIN, scripts, folder, ...clips], { stdio: 'ignore' });
    const { seconds, mebibytes } = JSON.parse(readFileSync(join(folder, 'report'), 'utf8'));
    const name = `${CLIPS} clips of 720p joined`;
    return [
      { name, value: seconds, unit: 's' },
      { name: `${name}: memory taken`, value: mebibytes, unit: 'MiB', limit: 1000 },
    ];
  } finally {
    rmSync(folder, { recursive: true });
  }
}
