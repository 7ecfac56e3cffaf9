import { threeWayReverseMerge } from "../../../workbench/checkpoints/three-way-merge.ts";

type Read = () => Promise<Uint8Array | undefined>;

/** The text with the changes of both sides; nothing where they compete, and for what is no text. */
export async function mergeTexts([readBase, readMine, readTheirs]: [Read, Read, Read]): Promise<
  Uint8Array | undefined
> {
  const texts: string[] = [];
  // Whichever is no text spares us the others.
  for (const read of [readMine, readTheirs, readBase]) {
    const bytes = await read();
    const text = bytes && textOf(bytes);
    if (text === undefined) return undefined;
    texts.push(text);
  }
  const [mine = "", theirs = "", base = ""] = texts;
  const merged = threeWayReverseMerge(base, theirs, mine);
  return merged === null ? undefined : Buffer.from(merged);
}

function textOf(bytes: Uint8Array): string | undefined {
  if (bytes.includes(0)) return undefined;
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
