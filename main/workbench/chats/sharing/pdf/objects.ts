import { inflateSync } from "node:zlib";
import { type Dictionary, Reference, type Value, ValueReader } from "./values.ts";

export interface PdfObject {
  value: Value;
  generation: number;
  /** What follows a dictionary, as it is packed. */
  stream?: Buffer;
}

/** Where an object stands: in the file, or within another one. */
type Place = { at: number } | { within: number } | "gone";

const largestUnpacked = 64 * 1024 * 1024;
/** A list of all goes out with the file, in which each has its place. */
const mostObjects = 1_000_000;
const numberOf = (value: Value | undefined) =>
  Number(typeof value === "string" ? value : Number.NaN);
const unreadable = () => new Error("This PDF file can't be read.");

const isDictionary = (value: Value | undefined): value is Dictionary => value instanceof Map;

/** The newest state of a PDF file, which may also hold all those before. */
export class PdfObjects {
  readonly #bytes: Buffer;
  readonly #text: string;
  readonly #places = new Map<number, Place>();
  readonly #packed = new Map<number, ReadonlyMap<number, Value>>();
  #unpackedBytes = 0;
  /** Newest first. */
  readonly trailers: Dictionary[] = [];

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
    this.#text = bytes.toString("latin1");
    const last = this.#text.lastIndexOf("startxref");
    const [, start] = /^startxref\s+(\d+)/.exec(this.#text.slice(last, last + 64)) ?? [];
    if (last < 0 || start === undefined) throw unreadable();
    const open = [Number(start)];
    const seen = new Set<number>();
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      if (seen.has(at)) continue;
      seen.add(at);
      const trailer = this.#readPlaces(at);
      this.trailers.push(trailer);
      for (const older of ["/Prev", "/XRefStm"]) {
        if (trailer.has(older)) open.push(numberOf(trailer.get(older)));
      }
    }
  }

  /** Nothing for what was removed, or never there. */
  get(id: number): PdfObject | undefined {
    const place = this.#places.get(id);
    if (place === undefined || place === "gone") return undefined;
    if ("at" in place) return this.#objectAt(place.at, id);
    const value = this.#unpack(place.within).get(id);
    return value === undefined ? undefined : { value, generation: 0 };
  }

  #readPlaces(at: number): Dictionary {
    const reader = new ValueReader(this.#text, at);
    if (!reader.take(/\s*xref\s*/y)) return this.#readPackedPlaces(at);
    for (;;) {
      const [, first, count] = reader.take(/\s*(\d+)\s+(\d+)(?=\s)/y) ?? [];
      if (first === undefined) break;
      for (let id = Number(first); id < Number(first) + Number(count); id += 1) {
        const [, start, , kind] = reader.take(/\s*(\d+)\s+(\d+)\s+([nf])/y) ?? [];
        if (start === undefined) throw unreadable();
        this.#addPlace(id, kind === "n" ? { at: Number(start) } : "gone");
      }
    }
    const trailer = reader.take(/\s*trailer/y) && reader.value();
    if (!isDictionary(trailer)) throw unreadable();
    return trailer;
  }

  #readPackedPlaces(at: number): Dictionary {
    const { value, stream } = this.#objectAt(at);
    if (!isDictionary(value) || !stream) throw unreadable();
    const data = unpacked(value, stream);
    const widths = listOf(value.get("/W"));
    const size = widths.reduce((a, b) => a + b, 0);
    const index = value.has("/Index")
      ? listOf(value.get("/Index"))
      : [0, numberOf(value.get("/Size"))];
    if (widths.length !== 3 || !(size > 0)) throw unreadable();
    let row = 0;
    const [kindWidth = 0, placeWidth = 0] = widths;
    const field = (start: number, width: number) =>
      width > 0 ? data.readUIntBE(row + start, width) : 0;
    for (let pair = 0; pair + 1 < index.length; pair += 2) {
      const [first = 0, count = 0] = index.slice(pair, pair + 2);
      for (let id = first; id < first + count && row + size <= data.length; id += 1, row += size) {
        const kind = kindWidth === 0 ? 1 : field(0, kindWidth);
        const where = field(kindWidth, placeWidth);
        const place = kind === 2 ? { within: where } : { at: where };
        this.#addPlace(id, kind === 0 ? "gone" : place);
      }
    }
    return value;
  }

  #addPlace(id: number, place: Place): void {
    if (id > mostObjects) throw unreadable();
    if (!this.#places.has(id)) this.#places.set(id, place);
  }

  #objectAt(at: number, asked?: number): PdfObject {
    const reader = new ValueReader(this.#text, at);
    const [, id, generation] = reader.take(/\s*(\d+)\s+(\d+)\s+obj/y) ?? [];
    if (id === undefined || (asked !== undefined && Number(id) !== asked)) throw unreadable();
    const value = reader.value();
    const object = { value, generation: Number(generation) };
    if (!isDictionary(value) || !reader.take(/\s*stream(?:\r\n|\n|\r)/y)) return object;
    const length = value.get("/Length");
    const size = numberOf(length instanceof Reference ? this.get(length.id)?.value : length);
    const start = reader.at;
    reader.at += size;
    if (!(size >= 0) || !reader.take(/\s*endstream/y)) throw unreadable();
    return { ...object, stream: this.#bytes.subarray(start, start + size) };
  }

  #unpack(within: number): ReadonlyMap<number, Value> {
    const known = this.#packed.get(within);
    if (known) return known;
    const place = this.#places.get(within);
    // Only a stream of its own can hold others.
    if (place === undefined || place === "gone" || !("at" in place)) throw unreadable();
    const { value, stream } = this.#objectAt(place.at, within);
    if (!isDictionary(value) || !stream) throw unreadable();
    const text = unpacked(value, stream).toString("latin1");
    // What is read of it holds all of it.
    this.#unpackedBytes += text.length;
    if (this.#unpackedBytes > largestUnpacked) throw unreadable();
    const head = new ValueReader(text);
    const places = Array.from({ length: numberOf(value.get("/N")) }, () => {
      const [, id, offset] = head.take(/\s*(\d+)\s+(\d+)/y) ?? [];
      if (id === undefined) throw unreadable();
      return [Number(id), numberOf(value.get("/First")) + Number(offset)] as const;
    });
    const objects = new Map(
      places.map(([id, offset]) => [id, new ValueReader(text, offset).value()]),
    );
    this.#packed.set(within, objects);
    return objects;
  }
}

const listOf = (value: Value | undefined): number[] =>
  Array.isArray(value) ? value.map(numberOf) : [];

/** Streams of the file itself, which are packed in one way or not at all. */
function unpacked(about: Dictionary, stream: Buffer): Buffer {
  const [filter = "", ...others] = [about.get("/Filter") ?? []].flat();
  if (filter === "") return stream;
  if (filter !== "/FlateDecode" || others.length > 0) throw unreadable();
  const data = inflateSync(stream, { maxOutputLength: largestUnpacked });
  const [given] = [about.get("/DecodeParms") ?? []].flat();
  const predictor = isDictionary(given) ? numberOf(given.get("/Predictor") ?? "1") : 1;
  if (predictor < 10 || !isDictionary(given)) return data;
  return withoutPrediction(data, numberOf(given.get("/Columns") ?? "1"));
}

/** Each row tells how it differs from the one above. */
function withoutPrediction(data: Buffer, columns: number): Buffer {
  if (!(columns > 0)) throw unreadable();
  const rows = Math.floor(data.length / (columns + 1));
  const plain = Buffer.alloc(rows * columns);
  for (let row = 0; row < rows; row += 1) {
    const kind = data[row * (columns + 1)];
    if (kind !== 0 && kind !== 1 && kind !== 2) throw unreadable();
    for (let column = 0; column < columns; column += 1) {
      const at = row * columns + column;
      const left = column > 0 ? plain[at - 1]! : 0;
      const above = row > 0 ? plain[at - columns]! : 0;
      const before = kind === 0 ? 0 : kind === 1 ? left : above;
      plain[at] = data[row * (columns + 1) + 1 + column]! + before;
    }
  }
  return plain;
}
