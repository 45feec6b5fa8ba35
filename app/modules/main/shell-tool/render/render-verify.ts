// Looks at a finished video: a render can end well and leave a picture that is black, still or missing. Only evidence
// from the video counts; a tool that is missing or fails proves nothing.
import { failureOf, type RunOptions, runChild } from '../../processes/run-child';
import { RENDER_FINDINGS } from './media-texts';

export interface RenderFindings {
  /** The video is useless. */
  fatal?: string;
  /** Worth telling, one finding a line. */
  warn?: string;
}

const PROBE_MS = 60_000;
const PASS_MS = 120_000;
const MAX_BYTES = 8 * 1024 * 1024;

const SHORTEST_VIDEO = 0.1;
const MOSTLY_BLACK = 0.85;
const NEAR_SILENCE_DB = -70;

/** Never fails: `err` says why there is nothing to go by. */
async function _runCli(program: string, args: readonly string[], options: RunOptions) {
  const run = await runChild(program, args, { maxBytes: MAX_BYTES, stopWhenFull: true, ...options });
  return { err: failureOf(run), stdout: run.stdout, stderr: run.stderr };
}

interface Probe {
  streams?: { codec_type?: string; duration?: string }[];
  format?: { duration?: string };
}

const oneDecimal = (value: number) => (Math.round(value * 10) / 10).toFixed(1);

/** The check of a long film takes minutes: `onStart` gets each program that takes part in it. */
export async function _hfPostRenderVerify(
  output: string,
  onStart?: RunOptions['onStart'],
): Promise<RenderFindings> {
  try {
    return await inspect(output, onStart);
  } catch {
    return {};
  }
}

async function inspect(output: string, onStart: RunOptions['onStart']): Promise<RenderFindings> {
  const report = ['-v', 'error', '-print_format', 'json', '-show_format', '-show_streams', output];
  const probe = await _runCli('ffprobe', report, { timeoutMs: PROBE_MS, onStart });
  if (probe.err) return {};
  const { streams = [], format } = JSON.parse(probe.stdout.trim() || '{}') as Probe;
  const picture = streams.find(stream => stream.codec_type === 'video');
  if (!picture) return { fatal: RENDER_FINDINGS.noPicture(output) };
  const length = Number.parseFloat(format?.duration || picture.duration || '0') || 0;
  if (length <= SHORTEST_VIDEO) return { fatal: RENDER_FINDINGS.empty(output) };

  const filter = (...options: string[]) =>
    _runCli('ffmpeg', ['-i', output, ...options, '-f', 'null', '-'], { timeoutMs: PASS_MS, onStart });
  const blackPass = await filter('-vf', 'blackdetect=d=0.5:pix_th=0.10', '-an');
  const stretches = blackPass.err ? [] : [...blackPass.stderr.matchAll(/black_duration:\s*([\d.]+)/g)];
  const black = stretches.reduce((sum, [, seconds]) => sum + Number(seconds), 0);
  if (black > length * MOSTLY_BLACK) {
    const percent = Math.round((black / length) * 100);
    return { fatal: RENDER_FINDINGS.black(oneDecimal(black), oneDecimal(length), percent) };
  }

  if (!streams.some(stream => stream.codec_type === 'audio')) return { warn: RENDER_FINDINGS.noSound };
  const volumePass = await filter('-af', 'volumedetect');
  const [, loudest] = (!volumePass.err && /max_volume:\s*(-?[\d.]+)/.exec(volumePass.stderr)) || [];
  const volume = Number(loudest ?? 0);
  return volume < NEAR_SILENCE_DB ? { warn: RENDER_FINDINGS.silent(volume) } : {};
}
