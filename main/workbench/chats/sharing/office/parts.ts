import { promisify } from "node:util";
import { crc32, deflateRaw, inflateRaw } from "node:zlib";
import { officeMembers, unpackMember } from "@zundra/gateway/office-preview/archive";

/** A file within an office file. */
export interface Part {
  name: string;
  content: Buffer;
  /** Some must stand there as they are. */
  isPacked: boolean;
}

const inflate = promisify(inflateRaw);
const deflate = promisify(deflateRaw);

/** Bytes of all parts together. */
const mostUnpacked = 128 * 1024 * 1024;

export async function unpackParts(bytes: Buffer): Promise<Part[]> {
  const members = [...officeMembers(bytes, (name) => !name.endsWith("/")).values()];
  if (members.reduce((total, { size }) => total + size, 0) > mostUnpacked) {
    throw new Error("The parts of this file are too large.");
  }
  const parts: Part[] = [];
  for (const member of members) {
    const content = await unpackMember(bytes, member, (data, size) =>
      inflate(data, { maxOutputLength: Math.max(1, size) }),
    );
    parts.push({
      name: member.name,
      content: Buffer.from(content.buffer, content.byteOffset, content.length),
      isPacked: member.method !== 0,
    });
  }
  return parts;
}

const utf8Names = 0x0800;
const firstDay = 0x21;

/** Tells neither when nor by whom the parts were written. */
export async function packParts(parts: readonly Part[]): Promise<Buffer> {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, content, isPacked } of parts) {
    const path = Buffer.from(name);
    const data = isPacked ? await deflate(content) : content;
    // Both headers have this in common, from the version on.
    const about = Buffer.alloc(26);
    about.writeUInt16LE(20, 0);
    about.writeUInt16LE(utf8Names, 2);
    about.writeUInt16LE(isPacked ? 8 : 0, 4);
    about.writeUInt16LE(firstDay, 8);
    about.writeUInt32LE(crc32(content), 10);
    about.writeUInt32LE(data.length, 14);
    about.writeUInt32LE(content.length, 18);
    about.writeUInt16LE(path.length, 22);
    files.push(Buffer.from("PK\x03\x04"), about, path, data);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(offset, 10);
    directory.push(Buffer.from("PK\x01\x02\x14\0"), about, place, path);
    offset += 4 + about.length + path.length + data.length;
  }
  const end = Buffer.alloc(18);
  end.writeUInt16LE(parts.length, 4);
  end.writeUInt16LE(parts.length, 6);
  end.writeUInt32LE(Buffer.concat(directory).length, 8);
  end.writeUInt32LE(offset, 12);
  return Buffer.concat([...files, ...directory, Buffer.from("PK\x05\x06"), end]);
}
