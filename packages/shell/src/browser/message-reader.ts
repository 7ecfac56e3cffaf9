const end = 0;

/**
 * Cuts a stream of NUL-terminated messages. The pieces of a message are kept in a list and joined
 * once, when its end arrives: a message of many megabytes costs no more than its length.
 */
export function createMessageReader(onMessage: (message: Buffer) => void): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];

  return (chunk) => {
    let start = 0;
    for (let at = chunk.indexOf(end); at !== -1; at = chunk.indexOf(end, start)) {
      const last = chunk.subarray(start, at);
      const message = pieces.length === 0 ? last : Buffer.concat([...pieces, last]);
      pieces = [];
      start = at + 1;
      onMessage(message);
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start));
  };
}
