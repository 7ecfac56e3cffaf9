const byteOrderMarks = [
  ["utf-8", [0xef, 0xbb, 0xbf]],
  ["utf-16le", [0xff, 0xfe]],
  ["utf-16be", [0xfe, 0xff]],
] as const;

/** What a file says of its encoding is right for all of it; for the rest its beginning has to do. */
const probedBytes = 65_536;

/** The text in a file, as editors and office programs save it; nothing for what is no text. */
export function decodeText(bytes: Uint8Array): string | undefined {
  const encoding = encodingOf(bytes);
  return encoding && decodeAs(encoding, bytes);
}

export const isText = (bytes: Uint8Array): boolean => encodingOf(bytes) !== undefined;

/** A character that the end of `bytes` cuts in two is left out. Fails for an encoding that nobody knows. */
export function decodeAs(encoding: string, bytes: Uint8Array): string {
  // Read whole, and not as a stream, texts from Windows lose their quotation marks and euro signs in Node 20.
  return new TextDecoder(encoding).decode(bytes, { stream: true });
}

function encodingOf(bytes: Uint8Array): string | undefined {
  const marked = byteOrderMarks.find(([, mark]) =>
    mark.every((byte, index) => bytes[index] === byte),
  );
  if (marked) return marked[0];
  const start = bytes.subarray(0, probedBytes);
  if (start.includes(0)) return undefined;
  if (isUtf8(start, start.length < bytes.length)) return "utf-8";
  return isWestern(start) ? "windows-1252" : undefined;
}

function isUtf8(bytes: Uint8Array, isCut: boolean): boolean {
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: isCut });
    return true;
  } catch {
    return false;
  }
}

/** Letters with accents are few among the others. Where they aren't, it is another alphabet or no text at all. */
function isWestern(bytes: Uint8Array): boolean {
  let accents = 0;
  for (const byte of bytes) {
    if (byte >= 0x80) accents += 1;
    // Text has tabs and ends of lines and pages, and colours in a log.
    else if (byte < 0x20 && !(byte >= 0x09 && byte <= 0x0d) && byte !== 0x1b) return false;
  }
  return accents < bytes.length / 3;
}
