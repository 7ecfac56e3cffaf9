import { UI_BLOCK_SIZE } from "@zundra/protocol/ui-bundle";
import { sha256 } from "@zundra/system/sha256";

export interface Block {
  size: number;
  sha256: string;
}

const smallest = 8 * 1024;
const largest = 128 * 1024;

/** One number for each byte. Any will do, but the same ones everywhere, or no block is known again. */
const gear = Uint32Array.from({ length: 256 }, (_value, byte) => {
  let mixed = (byte + 1) * 0x9e3779b1;
  mixed = Math.imul(mixed ^ (mixed >>> 16), 0x85ebca6b);
  mixed = Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35);
  return mixed ^ (mixed >>> 16);
});

/**
 * Cuts an archive where its own bytes say so: what comes in or goes out changes the blocks around it, and all
 * others stay what they were.
 */
export function contentBlocks(archive: Buffer): Block[] {
  const blocks: Block[] = [];
  let start = 0;
  while (start < archive.length) {
    const end = endOfBlock(archive, start);
    blocks.push({ size: end - start, sha256: sha256(archive.subarray(start, end)) });
    start = end;
  }
  return blocks;
}

function endOfBlock(archive: Buffer, start: number): number {
  const last = Math.min(start + largest, archive.length);
  let hash = 0;
  for (let at = start + smallest; at < last; at += 1) {
    hash = ((hash << 1) + gear[archive[at]!]!) >>> 0;
    // One byte in 32,768 ends a block; the upper bits know most of the bytes before.
    if (hash >>> 17 === 0) return at + 1;
  }
  return last;
}

/** For hosts without the better map. */
export function fixedBlocks(archive: Buffer): Block[] {
  return Array.from({ length: Math.ceil(archive.length / UI_BLOCK_SIZE) }, (_value, index) => {
    const block = archive.subarray(index * UI_BLOCK_SIZE, (index + 1) * UI_BLOCK_SIZE);
    return { size: block.length, sha256: sha256(block) };
  });
}
