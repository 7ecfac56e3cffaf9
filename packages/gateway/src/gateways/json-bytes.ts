/** An escape for a character that takes more than one byte. */
const longEscape = /\\u(?!00[0-7])/i;

/**
 * Reads JSON with its texts left as the bytes that they are, one character for each. Most of a request
 * only passes through, and to decode and encode it would take far longer than all the rest. Whoever adds
 * to it adds ASCII alone.
 */
export function parseBytes(json: Buffer): unknown {
  const text = json.toString("latin1");
  // Escaped characters become bytes too, or they would be written down in another way than the rest.
  return JSON.parse(
    longEscape.test(text) ? encoded(JSON.stringify(JSON.parse(json.toString()))) : text,
  );
}

export const stringifyBytes = (value: unknown): Buffer<ArrayBuffer> =>
  Buffer.from(JSON.stringify(value), "latin1");

/** What a text of bytes says. */
export const decoded = (text: string): string => Buffer.from(text, "latin1").toString();

const encoded = (text: string): string => Buffer.from(text).toString("latin1");
