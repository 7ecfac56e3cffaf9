import { rasterMime } from "@zundra/system/raster-mime";

export interface PictureSize {
  width: number;
  height: number;
}

/** How large a picture is, by its first bytes. Nothing for one that lies about itself. */
export function pictureSize(bytes: Uint8Array): PictureSize | undefined {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    const size = readSize(data);
    return size && size.width > 0 && size.height > 0 ? size : undefined;
  } catch {
    // It ends before it has said.
    return undefined;
  }
}

function readSize(data: Buffer): PictureSize | undefined {
  switch (rasterMime(data)) {
    case "image/png":
      return { width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
    case "image/gif":
      return { width: data.readUInt16LE(6), height: data.readUInt16LE(8) };
    case "image/jpeg":
      return jpegSize(data);
    case "image/webp":
      return webpSize(data);
    default:
      return undefined;
  }
}

/** The size stands in the first segment that describes a frame. */
function jpegSize(data: Buffer): PictureSize | undefined {
  for (let at = 2; at < data.length; at += 2 + data.readUInt16BE(at + 2)) {
    while (data.readUInt8(at) === 0xff && data.readUInt8(at + 1) === 0xff) at += 1;
    const marker = data.readUInt8(at + 1);
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (data.readUInt8(at) !== 0xff) return undefined;
    if (isFrame) return { width: data.readUInt16BE(at + 7), height: data.readUInt16BE(at + 5) };
  }
  return undefined;
}

function webpSize(data: Buffer): PictureSize | undefined {
  switch (data.toString("latin1", 12, 16)) {
    case "VP8 ":
      return { width: data.readUInt16LE(26) & 0x3fff, height: data.readUInt16LE(28) & 0x3fff };
    case "VP8L": {
      const bits = data.readUInt32LE(21);
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
    }
    case "VP8X":
      return { width: data.readUIntLE(24, 3) + 1, height: data.readUIntLE(27, 3) + 1 };
    default:
      return undefined;
  }
}
