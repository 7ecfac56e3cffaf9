/** Leads to another object. */
export class Reference {
  readonly id: number;
  readonly generation: number;

  constructor(id: number, generation: number) {
    this.id = id;
    this.generation = generation;
  }
}

export type Dictionary = Map<string, Value>;
/** Numbers, names, strings and the like stay as they are written. */
export type Value = string | Reference | Value[] | Dictionary;

const blank = String.raw`(?:[\0\t\n\f\r ]|%[^\r\n]*[\r\n])`;
const token = new RegExp(
  String.raw`${blank}*(?:(\d+)${blank}+(\d+)${blank}+R(?![\w])|(<<|>>|[\[\]])|(<[\da-fA-F\s]*>|\(|/?[^\0\t\n\f\r ()<>[\]{}/%]+|/))`,
  "y",
);
const partOfString = /[^()\\]+|\\[^]|[()]/y;
const deepest = 100;

/** Reads one value after the other out of a PDF file, whose bytes are the characters of `text`. */
export class ValueReader {
  readonly text: string;
  at: number;

  constructor(text: string, at = 0) {
    this.text = text;
    this.at = at;
  }

  /** The next match of a sticky pattern. */
  take(pattern: RegExp): RegExpExecArray | undefined {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.text);
    if (!found) return undefined;
    this.at = pattern.lastIndex;
    return found;
  }

  value(depth = 0): Value {
    const value = this.#next(depth);
    if (value === undefined) throw new Error("A value is missing in this PDF file.");
    return value;
  }

  /** Nothing at the end of a list or dictionary. */
  #next(depth: number): Value | undefined {
    const [, id, generation, mark, word] = this.take(token) ?? [];
    if (id !== undefined) return new Reference(Number(id), Number(generation));
    if (word === "(") return this.#string();
    if (word !== undefined) return word;
    if (depth > deepest || mark === undefined) throw new Error("This PDF file can't be read.");
    if (mark === "]" || mark === ">>") return undefined;
    const values: Value[] = [];
    for (;;) {
      const value = this.#next(depth + 1);
      if (value === undefined) break;
      values.push(value);
    }
    return mark === "[" ? values : dictionaryOf(values);
  }

  #string(): string {
    const start = this.at - 1;
    for (let open = 1; open > 0;) {
      const [part] = this.take(partOfString) ?? [];
      if (part === undefined) throw new Error("A text in this PDF file has no end.");
      if (part === "(") open += 1;
      if (part === ")") open -= 1;
    }
    return this.text.slice(start, this.at);
  }
}

function dictionaryOf(values: readonly Value[]): Dictionary {
  const entries: Dictionary = new Map();
  for (let at = 0; at + 1 < values.length; at += 2) {
    const name = values[at];
    if (typeof name !== "string") throw new Error("A name is missing in this PDF file.");
    // Letters may be written as numbers.
    const plain = name.replace(/#([\da-f]{2})/gi, (_found, code: string) =>
      String.fromCharCode(Number.parseInt(code, 16)),
    );
    entries.set(/[^!-~]|[()<>[\]{}/%#]/.test(plain.slice(1)) ? name : plain, values[at + 1] ?? "");
  }
  return entries;
}

const escapes: Readonly<Record<string, string>> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f" };

/** What a string says. */
export function textOfString(written: string): string {
  const bytes = written.startsWith("(")
    ? written
        .slice(1, -1)
        .replace(/\\(?:([0-7]{1,3})|(\r\n|[^]))/g, (_found, code?: string, letter = "") =>
          code
            ? String.fromCharCode(Number.parseInt(code, 8) & 0xff)
            : (escapes[letter] ?? letter.replace(/[\r\n]/g, "")),
        )
    : Buffer.from(written.replace(/[<>\s]/g, ""), "hex").toString("latin1");
  if (!bytes.startsWith("\xfe\xff")) return bytes;
  return Buffer.from(bytes.slice(2, bytes.length & ~1), "latin1")
    .swap16()
    .toString("utf16le");
}

export const stringOf = (text: string): string =>
  `<feff${Buffer.from(text, "utf16le").swap16().toString("hex")}>`;

export function written(value: Value): string {
  if (typeof value === "string") return value;
  if (value instanceof Reference) return `${value.id} ${value.generation} R`;
  if (Array.isArray(value)) return `[${value.map(written).join(" ")}]`;
  const entries = Array.from(value, ([name, entry]) => `${name} ${written(entry)}`);
  return `<<${entries.join("\n")}>>`;
}
