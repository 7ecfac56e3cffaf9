import { rasterMime } from "@zundra/system/raster-mime";
import { cannotClean } from "./cleaning.ts";
import { emptyTellingItems } from "./picture-items.ts";

/** How Ogg, WebM and TIFF begin, whose details lie among what is seen and heard. */
const uncleanable = new Set(["OggS", "\x1aE\xdf\xa3", "II*\0", "MM\0*"]);

/**
 * A picture as it is seen. Cameras and programs write beside it where and when it was taken, with whose device, and what
 * it showed before it was cut.
 */
export function withoutPictureDetails(bytes: Buffer): Buffer {
  const type = rasterMime(bytes);
  if (type === "image/jpeg") return plainJpeg(bytes);
  if (type === "image/png") return plainPng(bytes);
  if (bytes.toString("latin1", 0, 4) === "RIFF") return plainRiff(bytes);
  if (type === "image/gif") return plainGif(bytes);
  if (bytes.toString("latin1", 0, 4) === "fLaC") return plainFlac(bytes);
  if (uncleanable.has(bytes.toString("latin1", 0, 4))) throw new Error(cannotClean);
  if (/^(?:ID3|\xff[\xe2-\xff])/.test(bytes.toString("latin1", 0, 3))) return plainSound(bytes);
  return bytes.toString("latin1", 4, 8) === "ftyp" ? plainFilm(bytes) : bytes;
}

/** Of the segments that programs add, these say how to draw the picture. */
function isDrawn(marker: number, segment: Buffer): boolean {
  if (marker === 0xe2) return segment.toString("latin1", 4, 15) === "ICC_PROFILE";
  const isAdded = marker > 0xe0 && marker <= 0xef && marker !== 0xee;
  return !isAdded && marker !== 0xfe;
}

function plainJpeg(bytes: Buffer): Buffer {
  const kept = [bytes.subarray(0, 2)];
  let at = 2;
  // What phones put behind the end, such as a film with its sound, is no part of the picture.
  while (at + 4 <= bytes.length && bytes[at + 1] !== 0xd9) {
    const marker = bytes.readUInt8(at + 1);
    if (marker === 0xff) {
      at += 1;
      continue;
    }
    let end = at + 2 + bytes.readUInt16BE(at + 2);
    if (marker === 0xda) end = endOfScan(bytes, end);
    const segment = bytes.subarray(at, end);
    if (isDrawn(marker, segment)) kept.push(segment);
    else if (marker === 0xe1) kept.push(turnOf(segment));
    at = end;
  }
  return Buffer.concat([...kept, Buffer.from([0xff, 0xd9])]);
}

function endOfScan(bytes: Buffer, start: number): number {
  for (let at = bytes.indexOf(0xff, start); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const next = bytes[at + 1] ?? 0;
    const isData = next === 0 || next === 0xff || (next >= 0xd0 && next <= 0xd7);
    if (!isData) return at;
  }
  return bytes.length;
}

/** How a photo is turned stands among its details, but belongs to the picture. */
function turnOf(segment: Buffer): Buffer {
  const tiff = segment.subarray(10);
  if (segment.toString("latin1", 4, 8) !== "Exif" || tiff.length < 10) return Buffer.alloc(0);
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const start = isLittle ? tiff.readUInt32LE(4) : tiff.readUInt32BE(4);
  for (let entry = start + 2; entry + 12 <= tiff.length; entry += 12) {
    if (short(entry) !== 0x112) continue;
    const head = [0xff, 0xe1, 0, 34, ...Buffer.from("Exif\0\0MM\0*"), 0, 0, 0, 8, 0, 1];
    return Buffer.from([...head, 1, 0x12, 0, 3, 0, 0, 0, 1, 0, short(entry + 8), 0, 0, 0, 0, 0, 0]);
  }
  return Buffer.alloc(0);
}

function plainPng(bytes: Buffer): Buffer {
  const kept = [bytes.subarray(0, 8)];
  for (let at = 8, type = ""; at + 12 <= bytes.length && type !== "IEND";) {
    const end = at + 12 + bytes.readUInt32BE(at);
    type = bytes.toString("latin1", at + 4, at + 8);
    if (!/^(?:[itz][TE]Xt|eXIf|tIME)$/.test(type)) kept.push(bytes.subarray(at, end));
    at = end;
  }
  return Buffer.concat(kept);
}

/** Of pictures and sounds in chunks: what programs add has many names, the picture or sound itself few. */
const riffChunk = /^(?:VP8[ LX]|ALPH|ANIM|ANMF|ICCP|fmt |data|fact)$/;

function plainRiff(bytes: Buffer): Buffer {
  const kept = [Buffer.from(bytes.subarray(0, 12))];
  const whole = Math.min(bytes.length, 8 + bytes.readUInt32LE(4));
  for (let at = 12; at + 8 <= whole;) {
    const size = bytes.readUInt32LE(at + 4);
    const end = at + 8 + size + (size % 2);
    const type = bytes.toString("latin1", at, at + 4);
    const chunk = Buffer.from(bytes.subarray(at, end));
    // It tells which others there are.
    if (type === "VP8X") chunk[8]! &= ~0b1100;
    if (riffChunk.test(type)) kept.push(chunk);
    at = end;
  }
  const plain = Buffer.concat(kept);
  plain.writeUInt32LE(plain.length - 8, 4);
  return plain;
}

/** The bytes of a table of colours, by the byte that tells of it. */
const colourBytes = (about = 0) => (about & 0x80 ? 3 << ((about & 7) + 1) : 0);

function plainGif(bytes: Buffer): Buffer {
  const first = 13 + colourBytes(bytes[10]);
  const kept = [bytes.subarray(0, first)];
  for (let at = first; at < bytes.length && bytes[at] !== 0x3b;) {
    const isPicture = bytes[at] === 0x2c;
    let end = at + (isPicture ? 11 + colourBytes(bytes[at + 9]) : 2);
    for (let size = bytes[end]; size; size = bytes[end]) end += size + 1;
    end += 1;
    // Of what programs add, one thing belongs to the picture: how often it starts again.
    const isAdded = bytes[at + 1] === 0xfe || bytes[at + 1] === 0xff;
    const isRepeat = bytes.toString("latin1", at + 3, at + 11) === "NETSCAPE";
    if (isPicture || !isAdded || isRepeat) kept.push(bytes.subarray(at, end));
    at = end;
  }
  return Buffer.concat([...kept, Buffer.from([0x3b])]);
}

/** The blocks before the sound: how it is written, where one can jump to, and what is told of it. */
function plainFlac(bytes: Buffer): Buffer {
  const kept = [bytes.subarray(0, 4)];
  let at = 4;
  for (let isLast = false; !isLast && at + 4 <= bytes.length;) {
    const end = at + 4 + bytes.readUIntBE(at + 1, 3);
    const kind = bytes.readUInt8(at) & 0x7f;
    isLast = bytes.readUInt8(at) > 0x7f;
    if (kind === 0 || kind === 3) kept.push(Buffer.from(bytes.subarray(at, end)));
    at = end;
  }
  const last = kept.at(-1)!;
  if (kept.length > 1) last[0]! |= 0x80;
  return Buffer.concat([...kept, bytes.subarray(at)]);
}

/** What is told of a sound stands before it, and in older files behind it. */
function plainSound(bytes: Buffer): Buffer {
  const hasHead = bytes.toString("latin1", 0, 3) === "ID3";
  const size = hasHead ? 10 + [6, 7, 8, 9].reduce((sum, at) => sum * 128 + (bytes[at] ?? 0), 0) : 0;
  const end =
    bytes.toString("latin1", bytes.length - 128, bytes.length - 125) === "TAG" ? -128 : undefined;
  const sound = bytes.subarray(size, end);
  return sound.length > 0 ? sound : bytes;
}

/** Films, sounds and newer pictures of phones. All must keep its place, so that what tells of them becomes an empty stretch. */
function plainFilm(bytes: Buffer): Buffer {
  const plain = Buffer.from(bytes);
  const clear = (start: number, end: number) => {
    for (let at = start; at + 8 <= end;) {
      const short = plain.readUInt32BE(at);
      const isLong = short === 1 && at + 16 <= end;
      const size = isLong ? Number(plain.readBigUInt64BE(at + 8)) : short || end - at;
      const head = isLong ? 16 : 8;
      if (size < head) return;
      const next = Math.min(end, at + size);
      const type = plain.toString("latin1", at + 4, at + 8);
      // A picture needs its list of items.
      const isAbout = type === "meta" && !emptyTellingItems(plain, at + head, next);
      if (type === "moov" || type === "trak") clear(at + head, next);
      else if (type === "udta" || type === "uuid" || isAbout) {
        plain.write("free", at + 4);
        plain.fill(0, at + head, next);
      }
      at = next;
    }
  };
  clear(0, plain.length);
  return plain;
}
