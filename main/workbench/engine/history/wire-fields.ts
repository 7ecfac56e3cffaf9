/** The texts and messages in a record of the engine's, by their field numbers. Numbers aren't needed, and are left out. */
export type WireFields = ReadonlyMap<number, readonly Buffer[]>;

const invalid = () => new Error("Invalid native field.");
const longestNumber = 10;

/** Reads one message in the wire format of Protocol Buffers. Fails when it is cut or no such message. */
export function readWireFields(bytes: Buffer): WireFields {
  const fields = new Map<number, Buffer[]>();
  let place = 0;
  const number = (): number => {
    let value = 0;
    for (let index = 0; index < longestNumber; index += 1) {
      const byte = bytes[place];
      if (byte === undefined) throw invalid();
      place += 1;
      value += (byte & 0x7f) * 2 ** (7 * index);
      if (byte < 0x80) return value;
    }
    throw invalid();
  };
  while (place < bytes.length) {
    const key = number();
    const field = Math.floor(key / 8);
    const type = key % 8;
    if (field === 0) throw invalid();
    if (type === 0) number();
    else if (type === 1) place += 8;
    else if (type === 5) place += 4;
    else if (type === 2) {
      const end = number() + place;
      if (!Number.isSafeInteger(end) || end > bytes.length) throw invalid();
      fields.set(field, [...(fields.get(field) ?? []), bytes.subarray(place, end)]);
      place = end;
    } else throw invalid();
    if (place > bytes.length) throw invalid();
  }
  return fields;
}

const nothing: WireFields = new Map();

/** The message that a field holds; an empty one where it is absent. */
export function innerFields(fields: WireFields, field: number): WireFields {
  const bytes = fields.get(field)?.[0];
  return bytes ? readWireFields(bytes) : nothing;
}

export const wireText = (fields: WireFields, field: number): string =>
  fields.get(field)?.[0]?.toString() ?? "";
