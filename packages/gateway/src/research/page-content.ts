import { textStart } from "@zundra/protocol/values";
import { Tokenizer } from "htmlparser2";
import { formulaText } from "./formula-text.ts";
import { stillOpen } from "./implied-ends.ts";

/** A picture that a page shows. */
export interface PagePicture {
  url: string;
  alt: string;
  /** In pixels, as far as the page says. */
  width?: number;
  height?: number;
}

/** What a page says, in light Markdown. */
export interface PageContent {
  title: string;
  description: string;
  siteName: string;
  author: string;
  publishedAt: string;
  text: string;
  pictures: PagePicture[];
}

/** Characters. What a page has beyond them isn't read: no model takes as much of one page. */
export const longestText = 500_000;
const mostPictures = 200;
const longestTitle = 300;

/** Nothing in these is meant to be read. */
const silent = new Set([
  "script",
  "style",
  "noscript",
  "noframes",
  "template",
  "svg",
  "math",
  "iframe",
  "object",
  "select",
  "dialog",
  "head",
  "title",
]);
/** What stands around a page's own words. Not forms: some sites write all of a page into one. */
const surrounding = new Set(["nav", "footer", "aside"]);
const main = new Set(["main", "article"]);
const blocks = new Set(
  (
    "address article aside blockquote body button dd details div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 " +
    "h5 h6 header hr html li main nav ol p pre section summary table tbody tfoot thead tr ul"
  ).split(" "),
);
/** Elements that never have an end. */
const empty = new Set(
  "area base br col embed frame hr img input link meta param source track wbr".split(" "),
);
/** Nothing else that elements say of themselves is of use here. */
const telling = new Set(
  (
    "alt aria-hidden content data-original data-src data-srcset height hidden href name property shadowrootmode src srcset " +
    "style title width"
  ).split(" "),
);
/** Deeper than any page that people write; what lies further in counts as lying there. */
const deepest = 512;

type Attributes = ReadonlyMap<string, string>;

/** A part of the page. Breaks and marks are written once words follow them. */
class Section {
  text = "";
  #breaks = 0;
  #mark = "";

  /** Begins a new line, or with 2 a new paragraph. */
  break(lines: 1 | 2, mark = ""): void {
    if (this.#mark === "") this.#breaks = Math.max(this.#breaks, lines);
    this.#mark ||= mark;
  }

  add(words: string): void {
    const isNewLine = this.text === "" || this.#breaks > 0;
    if (isNewLine && (words === " " || words === "")) return;
    if (this.text !== "" && this.#breaks > 0) this.text += this.#breaks === 1 ? "\n" : "\n\n";
    this.text += this.#mark + (isNewLine && words.startsWith(" ") ? words.slice(1) : words);
    this.#breaks = 0;
    this.#mark = "";
  }

  /** As it stands, blanks and all. */
  addRaw(text: string): void {
    this.text += text;
  }
}

/** Reads a page in one go, however it is written. `address` is where it lies. */
export function readPageContent(html: string, address: string): PageContent {
  const reader = new PageReader(html, address, () => tokenizer.pause());
  const tokenizer = new Tokenizer({ decodeEntities: true }, reader);
  tokenizer.write(html);
  tokenizer.end();
  return reader.content;
}

class PageReader {
  readonly #html: string;
  #base: string;
  #origin: string;
  readonly #meta = new Map<string, string>();
  #title = "";
  #isInTitle = false;
  /** The open elements that matter, by name. */
  readonly #open: string[] = [];
  /** How many of them are silent, surround the page's words or hold its main part. */
  #silent = 0;
  #surrounding = 0;
  #main = 0;
  #pre = 0;
  /** Depth of the first element that isn't shown; what is in there isn't read. */
  #hiddenSince = 0;
  readonly #own = new Section();
  readonly #central = new Section();
  readonly #around = new Section();
  readonly #links: (string | undefined)[] = [];
  readonly #pictures = new Map<string, PagePicture>();
  /** What the pictures are called that were looked at. */
  readonly #sources = new Set<string>();

  #tag = "";
  readonly #attributes = new Map<string, string>();
  /** "" for one that tells nothing. */
  #attribute = "";
  #value = "";

  /** Ends the reading. */
  readonly #stop: () => void;

  constructor(html: string, address: string, stop: () => void) {
    this.#stop = stop;
    this.#html = html;
    this.#base = address;
    this.#origin = new URL(address).origin;
  }

  get content(): PageContent {
    const meta = (...names: string[]) =>
      names.map((name) => this.#meta.get(name)).find(Boolean) ?? "";
    const picture = this.#pictureFrom(meta("og:image", "twitter:image"), "");
    const pictures = [...(picture ? [picture] : []), ...this.#pictures.values()];
    return {
      title: textStart(oneLine(this.#title), longestTitle) || meta("og:title", "twitter:title"),
      description: meta("og:description", "description", "twitter:description"),
      siteName: meta("og:site_name"),
      author: meta("author", "article:author"),
      publishedAt: meta("article:published_time", "date"),
      text: textStart(this.#text(), longestText),
      pictures: pictures.slice(0, mostPictures),
    };
  }

  /** The main part, where the page marks one that holds most of its words. */
  #text(): string {
    const [own, central] = [this.#own.text.trim(), this.#central.text.trim()];
    const isMain = central.length > 200 && central.length * 2 > own.length;
    return isMain
      ? central
      : [own, central].filter(Boolean).join("\n\n") || this.#around.text.trim();
  }

  onopentagname(start: number, end: number): void {
    this.#tag = this.#html.slice(start, end).toLowerCase();
    this.#attributes.clear();
  }

  onattribname(start: number, end: number): void {
    const name = this.#html.slice(start, end).toLowerCase();
    this.#attribute = telling.has(name) ? name : "";
    this.#value = "";
  }

  onattribdata(start: number, end: number): void {
    if (this.#attribute) this.#value += this.#html.slice(start, end);
  }

  onattribentity(code: number): void {
    this.#value += String.fromCodePoint(code);
  }

  onattribend(): void {
    const name = this.#attribute;
    if (name && !this.#attributes.has(name)) this.#attributes.set(name, this.#value);
  }

  onselfclosingtag(end: number): void {
    // Only drawings and formulas can end at once. On other elements the slash says nothing.
    if (this.#tag !== "svg" && this.#tag !== "math") this.onopentagend(end);
  }

  onopentagend(end: number): void {
    const tag = this.#tag;
    const attributes = this.#attributes;
    const left = stillOpen(this.#open, tag);
    while (this.#open.length > left) this.#leave();
    if (tag === "math" && !this.#isSilent) this.#section.add(formulaText(this.#html, end + 1));
    if (tag === "meta") this.#readMeta(attributes);
    else if (tag === "base") this.#setBase(attributes.get("href"));
    else if (tag === "title" && !this.#title) this.#isInTitle = true;
    else if (tag === "frame" || tag === "iframe") this.#addFrame(attributes);
    // Browsers show such a template in its place.
    const isShown = tag === "template" && attributes.has("shadowrootmode");
    if (!empty.has(tag) && !isShown) this.#enter(tag, attributes);
    if (this.#isSilent) return;
    if (tag === "br") this.#break(1);
    else if (tag === "img") this.#addPicture(attributes);
    else if (blocks.has(tag)) this.#beginBlock(tag);
    else if (tag === "td" || tag === "th") this.#section.add(" | ");
    else if (tag === "a") this.#beginLink(attributes.get("href"));
    else if (tag === "code" && this.#pre === 0) this.#section.add("`");
  }

  onclosetag(start: number, end: number): void {
    const tag = this.#html.slice(start, end).toLowerCase();
    if (tag === "title") this.#isInTitle = false;
    const index = this.#open.lastIndexOf(tag);
    if (index === -1) return;
    while (this.#open.length > index) this.#leave();
  }

  ontext(start: number, end: number): void {
    this.#addText(this.#html.slice(start, end));
  }

  ontextentity(code: number): void {
    this.#addText(String.fromCodePoint(code));
  }

  oncdata(): void {}
  oncomment(): void {}
  ondeclaration(): void {}
  onprocessinginstruction(): void {}
  onend(): void {}

  get #isSilent(): boolean {
    return this.#silent > 0 || this.#hiddenSince > 0;
  }

  get #section(): Section {
    if (this.#main > 0) return this.#central;
    return this.#surrounding > 0 ? this.#around : this.#own;
  }

  #setBase(href: string | undefined): void {
    this.#base = this.#resolve(href) ?? this.#base;
    this.#origin = new URL(this.#base).origin;
  }

  #enter(tag: string, attributes: Attributes): void {
    if (this.#open.length >= deepest) return;
    this.#open.push(tag);
    if (silent.has(tag)) this.#silent += 1;
    if (surrounding.has(tag)) this.#surrounding += 1;
    if (main.has(tag)) this.#main += 1;
    if (tag === "pre") this.#pre += 1;
    if (this.#hiddenSince === 0 && isHidden(attributes)) this.#hiddenSince = this.#open.length;
  }

  #leave(): void {
    const tag = this.#open.at(-1) ?? "";
    if (!this.#isSilent) this.#endInline(tag);
    if (this.#hiddenSince === this.#open.length) this.#hiddenSince = 0;
    this.#open.pop();
    if (silent.has(tag)) this.#silent -= 1;
    if (!this.#isSilent && blocks.has(tag)) {
      if (tag === "pre") this.#section.addRaw("\n```");
      this.#section.break(tag === "pre" ? 2 : 1);
    }
    if (surrounding.has(tag)) this.#surrounding -= 1;
    if (main.has(tag)) this.#main -= 1;
    if (tag === "pre") this.#pre -= 1;
  }

  #break(lines: 1 | 2): void {
    if (this.#pre > 0) this.#section.addRaw("\n");
    else this.#section.break(lines);
  }

  #beginBlock(tag: string): void {
    const section = this.#section;
    const level = /^h([1-6])$/.exec(tag)?.[1];
    if (level) section.break(2, `${"#".repeat(Number(level))} `);
    else if (tag === "li") section.break(1, "- ");
    else if (tag === "pre") {
      section.break(2);
      section.add("```\n");
    } else this.#break(tag === "p" || tag === "blockquote" ? 2 : 1);
  }

  #beginLink(href: string | undefined): void {
    const address = href?.startsWith("#") ? undefined : this.#resolve(href);
    this.#links.push(address);
    if (address) this.#section.add("[");
  }

  #endInline(tag: string): void {
    if (tag === "code" && this.#pre === 0) this.#section.addRaw("`");
    if (tag !== "a") return;
    const address = this.#links.pop();
    if (address) this.#section.addRaw(`](${address})`);
  }

  #addText(text: string): void {
    // One that is never closed takes in the whole page.
    if (this.#isInTitle && this.#title.length < 2_000) this.#title += text.slice(0, 2_000);
    if (this.#open.at(-1) === "head" && text.trim()) this.#leave();
    if (this.#isSilent) return;
    const section = this.#section;
    if (section.text.length > longestText) {
      this.#stop();
      return;
    }
    if (this.#pre > 0) section.addRaw(text);
    else section.add(/[\t\n\f\r\u00a0]| {2}/.test(text) ? text.replace(/\s+/g, " ") : text);
  }

  #readMeta(attributes: Attributes): void {
    const name = attributes.get("property") ?? attributes.get("name");
    const content = oneLine(attributes.get("content") ?? "").slice(0, 2_000);
    const key = name?.toLowerCase();
    if (key && content && this.#meta.size < 200 && !this.#meta.has(key)) {
      this.#meta.set(key, content);
    }
  }

  /** A page of its own, which counts where nothing else stands. */
  #addFrame(attributes: Attributes): void {
    const address = this.#resolve(attributes.get("src"));
    if (!address || this.#isSilent || this.#around.text.length > longestText) return;
    const name = attributes.get("title") ?? attributes.get("name") ?? "";
    this.#around.break(1);
    this.#around.add(`[${oneLine(name) || "Frame"}](${address})`);
  }

  #addPicture(attributes: Attributes): void {
    const formula = /^\{?\\[a-z][^]*/i.exec(attributes.get("alt") ?? "")?.[0];
    if (formula) this.#section.add(`$${textStart(formula, 2_000)}$`);
    if (this.#pictures.size >= mostPictures) return;
    const set = attributes.get("srcset") ?? attributes.get("data-srcset");
    const source =
      (set && largestOf(set)) ||
      ["data-src", "data-original", "src"].map((name) => attributes.get(name)).find(Boolean);
    if (!source || this.#sources.has(source)) return;
    this.#sources.add(source);
    const picture = this.#pictureFrom(source, attributes.get("alt") ?? "");
    if (!picture) return;
    const [width, height] = [attributes.get("width"), attributes.get("height")].map(Number);
    this.#pictures.set(picture.url, {
      ...picture,
      ...(width && { width }),
      ...(height && { height }),
    });
  }

  #pictureFrom(source: string, alt: string): PagePicture | undefined {
    const url = this.#resolve(source);
    return url ? { url, alt: oneLine(alt).slice(0, 300) } : undefined;
  }

  #resolve(address: string | undefined): string | undefined {
    if (!address || address.length > 4_000) return undefined;
    // Most are written in one of these two ways, and pages can have many thousands.
    if (/^https?:\/\/[\w.-]+\/[\w./?=&%+~-]*$/.test(address)) return address;
    if (/^\/[\w?=&%+~-][\w./?=&%+~-]*$/.test(address)) return this.#origin + address;
    const url = URL.canParse(address, this.#base) ? new URL(address, this.#base) : undefined;
    return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
  }
}

const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

/** What readers don't see is no part of a page, and may be there for agents alone. */
function isHidden(attributes: Attributes): boolean {
  if (attributes.has("hidden") || attributes.get("aria-hidden") === "true") return true;
  return /display:\s*none|visibility:\s*hidden|font-size:\s*0(?![.\d])|opacity:\s*0(?![.\d])/i.test(
    attributes.get("style") ?? "",
  );
}

/** Of one picture in several sizes. */
function largestOf(set: string): string | undefined {
  const entries = set.split(/,\s+/).map((entry) => {
    const [address, size = "1x"] = entry.trim().split(/\s+/);
    return { address, size: Number.parseFloat(size) || 0 };
  });
  return entries.toSorted((a, b) => b.size - a.size)[0]?.address;
}
