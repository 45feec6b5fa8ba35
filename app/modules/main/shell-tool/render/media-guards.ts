// Refuses media commands that the agent gets wrong again and again, and tells it what to do instead. A guard answers the
// refusal, or an empty text when the command may pass.
import { MEDIA_REFUSALS } from './media-texts';

/** The render command takes the folder, -o and -q; all else stands in the composition. */
export function _hfCliLongFlagBlock(command: string): string {
  if (!/\bhyperframes\s+render\b/i.test(command)) return '';
  const options = command.match(/(?<![\w-])--[a-z][\w-]*/gi);
  return options ? MEDIA_REFUSALS.longOptions(options.join(' ')) : '';
}

const FFMPEG_INFORMATION =
  /\bffmpeg(?:\.exe)?\s+-(?:versions?|help|h|formats|codecs|encoders|decoders|filters|pix_fmts)(?![\w-])/i;
const FFMPEG_LOCATION =
  /(?:^|[;&|\r\n])[^\S\r\n]*(?:where(?:\.exe)?|which)\s[^;&|\r\n]*\bff(?:mpeg|probe)\b/i;

/** The program itself, and no script that is named after it. */
const FFMPEG = /\bffmpeg\b(?![^\s"';&|]*\.(?:ps1|py|bat|cmd|sh|[cm]?js)\b)/i;

/** Long command lines with nested quotes break; information and location are harmless. */
export function _ffmpegDirectBlock(command: string): string {
  if (!FFMPEG.test(command)) return '';
  const isHarmless = FFMPEG_INFORMATION.test(command) || FFMPEG_LOCATION.test(command);
  return isHarmless ? '' : MEDIA_REFUSALS.directFfmpeg;
}

/** Speech recognition is a library here and has no program of its own. */
export const _whisperCliBlock = (command: string): string =>
  /(?:^|[;&\s])whisper(?:\s*\.exe)?\s/i.test(command) ? MEDIA_REFUSALS.whisper : '';
