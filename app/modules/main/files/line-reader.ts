// Cuts a stream of bytes into lines. A line is decoded once it is complete, so no character is ever torn.

/**
 * Takes the stream piece by piece. What follows the last line feed is no line yet. A line over `maxBytes` is dropped
 * while it comes.
 */
export function lineReader(
  onLine: (line: string) => void,
  maxBytes = Number.POSITIVE_INFINITY,
  onDropped: () => void = () => {},
): (piece: Buffer) => void {
  let begun: Buffer[] = [];
  let length = 0;
  const take = (part: Buffer) => {
    length += part.length;
    if (length > maxBytes) begun = [];
    else begun.push(part);
  };
  return piece => {
    let from = 0;
    for (let end = piece.indexOf(10); end !== -1; end = piece.indexOf(10, from)) {
      take(piece.subarray(from, end));
      const line = length > maxBytes ? undefined : Buffer.concat(begun).toString('utf8');
      begun = [];
      length = 0;
      from = end + 1;
      if (line === undefined) onDropped();
      else onLine(line);
    }
    take(piece.subarray(from));
  };
}
