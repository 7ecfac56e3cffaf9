import { nextStep } from "@zundra/system/steps";
import { Tokenizer } from "htmlparser2";

/** What stands in these is no page, or none that runs. */
const silent = new Set(
  "script style textarea title xmp iframe noembed noframes noscript plaintext".split(" "),
);

const sources: Readonly<Record<string, string>> = {
  link: "href",
  script: "src",
  img: "src",
  video: "src",
  audio: "src",
  source: "src",
};

const scripts = /^(?:|module|(?:text|application)\/(?:java|ecma)script)$/;

/** Characters that are read in one go. */
const portion = 8 * 1024;

/**
 * The addresses of what a page loads, as they are written; nothing when the page sets a base address, to which all
 * others are relative.
 */
export async function htmlResourceReferences(html: string): Promise<string[] | undefined> {
  const reader = new ReferenceReader(html);
  const tokenizer = new Tokenizer({ decodeEntities: false }, reader);
  for (let at = 0; at < html.length && !reader.hasBase; at += portion) {
    await nextStep();
    tokenizer.write(html.slice(at, at + portion));
  }
  return reader.hasBase ? undefined : reader.found;
}

const ignored = () => {};

class ReferenceReader {
  readonly found: string[] = [];
  hasBase = false;
  readonly #html: string;
  #templates = 0;
  /** The element in which nothing counts until it ends. */
  #silentIn = "";
  #tag = "";
  #attribute = "";
  #value = "";
  readonly #attributes = new Map<string, string>();

  constructor(html: string) {
    this.#html = html;
  }

  onopentagname(start: number, end: number): void {
    this.#tag = this.#html.slice(start, end).toLowerCase();
    this.#attributes.clear();
  }

  onattribname(start: number, end: number): void {
    this.#attribute = this.#html.slice(start, end).toLowerCase();
    this.#value = "";
  }

  onattribdata(start: number, end: number): void {
    this.#value += this.#html.slice(start, end);
  }

  onattribend(): void {
    if (!this.#attributes.has(this.#attribute)) this.#attributes.set(this.#attribute, this.#value);
  }

  onopentagend(): void {
    if (this.#silentIn) return;
    const tag = this.#tag;
    if (this.#templates === 0) this.#note(tag);
    if (tag === "template") this.#templates += 1;
    if (silent.has(tag)) this.#silentIn = tag;
  }

  onselfclosingtag(): void {
    this.onopentagend();
  }

  onclosetag(start: number, end: number): void {
    const tag = this.#html.slice(start, end).trim().toLowerCase();
    if (this.#silentIn) {
      if (tag === this.#silentIn) this.#silentIn = "";
    } else if (tag === "template") this.#templates = Math.max(0, this.#templates - 1);
  }

  #note(tag: string): void {
    if (tag === "base" && this.#attributes.has("href")) this.hasBase = true;
    const address = this.#attributes.get(sources[tag] ?? "");
    const type = this.#attributes.get("type")?.trim().toLowerCase() ?? "";
    if (address !== undefined && (tag !== "script" || scripts.test(type))) this.found.push(address);
  }

  readonly onattribentity = ignored;
  readonly oncdata = ignored;
  readonly oncomment = ignored;
  readonly ondeclaration = ignored;
  readonly onend = ignored;
  readonly onprocessinginstruction = ignored;
  readonly ontext = ignored;
  readonly ontextentity = ignored;
}
