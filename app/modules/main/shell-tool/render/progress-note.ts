// Reads from a command's output how far a render or an encode has come.

/**
 * The note that a piece of output gives, else the one before. All marks are ASCII, so the bytes are searched as they
 * are, whatever their encoding and wherever a piece was cut.
 */
export function _extractProgNote(piece: Buffer, previous: string): string {
  const text = piece.toString('latin1');
  const [, frame, time] = /frame=\s*(\d+)|time=\s*(\d+:\d+:\d+(?:\.\d+)?)/i.exec(text) ?? [];
  if (frame && frame !== '0') return `渲染中 · 已处理 ${frame} 帧`;
  if (time) return `渲染中 · 时间轴 ${time}`;
  const percent = Number(/(\d{1,3})\s*%/.exec(text)?.[1]);
  return percent >= 1 && percent <= 100 ? `渲染中 · ${percent}%` : previous;
}
