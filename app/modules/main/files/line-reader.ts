// Cuts a stream of bytes into lines. A line is decoded once it is complete, so no character is ever torn.

/** Takes the stream piece by piece. What follows the last line feed is no line yet. */
export function lineReader(onLine: (line: string) => void): (piece: Buffer) => void {
  let begun: Buffer[] = [];
  return piece => {
    let from = 0;
    for (let end = piece.indexOf(10); end !== -1; end = piece.indexOf(10, from)) {
      const line = Buffer.concat([...begun, piece.subarray(from, end)]).toString('utf8');
      begun = [];
      from = end + 1;
      onLine(line);
    }
    begun.push(piece.subarray(from));
  };
}
