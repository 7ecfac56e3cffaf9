/** The body of an answer; nothing when it is longer than that. */
export async function readAtMost(
  response: Response,
  maximumBytes: number,
): Promise<Buffer | undefined> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.length;
    if (size > maximumBytes) return undefined;
    parts.push(part);
  }
  return Buffer.concat(parts);
}
