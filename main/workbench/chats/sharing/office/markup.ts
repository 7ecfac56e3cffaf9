import { hasShareSecret } from "@zundra/protocol/sharing";
import { mapInSteps } from "@zundra/system/steps";
import { cannotClean, type Cleaning, needsReview } from "../cleaning.ts";
import { cleanParagraphs, type Words } from "./paragraphs.ts";

const tagAndText = /<((?:[^<>"']|"[^"]*"|'[^']*')*)>([^<]*)/g;
const attribute = /\s([\w:.-]+)\s*=\s*("[^"]*"|'[^']*')/g;
const withoutPrefix = (name: string) => name.slice(name.indexOf(":") + 1);

/** Elements whose names are those of people. */
const people = /^(?:person|author|cmAuthor|userInfo|chgData|customWorkbookView)$/;
const personAttribute = /^(?:author|userName|refreshedBy|last(?:Modified|Edited)By)$/;
const madeBy = /<\w+:(?:initial-creator|creator|lastModifiedBy)>([^<]+)/g;
const blankAttribute = /^(?:initials|userId|odcFile|sourceFile|destinationFile)$/;
/** They tell where data came from, some with a login. */
const dataSource = /^(?:absPath|connection|dbPr|connectString|query|udl)$/;
const dataPlace = /^(?:url|connection|val)$/;
/** Names of printers and databases. */
const ownSettings =
  /name="(?:Printer(?:Name|Setup)|PrintFaxName|CurrentDatabase(?:DataSource|Command)|EmbeddedDatabaseName)"/;
/** Each stands for itself. */
const code = /^(?:f|instrText|delInstrText)$/;

const lastName = (path: string) => path.replace(/^.*(?:[\\/]|%5C)(?=.)/i, "");
const webAddress = /^(?:https?|mailto|tel):/i;
/** Pages that a reader may open, and pictures that stand in the text. */
const shownRelation = /\/(?:hyperlink|image|video|audio|media)["']/;

/** Cuts where a paragraph or cell ends, so that no piece takes long. */
function* piecesOf(markup: string): Generator<string> {
  const paragraphEnd = /<\/(?:\w+:)?(?:p|h|si|c)>[^<]*/g;
  for (let start = 0, end = 0; start < markup.length; start = end) {
    paragraphEnd.lastIndex = start + 32_768;
    end = paragraphEnd.test(markup) ? paragraphEnd.lastIndex : markup.length;
    yield markup.slice(start, end);
  }
}

/** Puts something else where a section stands, or nothing. */
const withoutSections = (
  markup: string,
  [start, end]: readonly [string, string],
  show: (inside: string) => string,
): string => {
  const [first = "", ...parts] = markup.split(start);
  if (parts.length === 0) return markup;
  const shown = parts.map((part) => {
    const at = part.indexOf(end);
    if (at < 0) throw new Error(cannotClean);
    return show(part.slice(0, at)) + part.slice(at + end.length);
  });
  return first + shown.join("");
};

const escaped = (text: string) =>
  text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;");

const letters: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
};
/** A text as it is read. What no text may hold stays as it is written. */
const readable = (text: string) =>
  text.replace(
    /&(?:(amp|lt|gt|quot|apos)|#(\d{2,5})|#x([\da-f]{2,4}));/gi,
    (found, name: string | undefined, decimal: string | undefined, hex = "") => {
      if (name) return letters[name] ?? found;
      const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
      return code < 32 || code >= 0xd800 ? found : String.fromCharCode(code);
    },
  );

/** Cleans the parts of one file, in which everybody keeps one and the same new name. */
export class MarkupCleaner {
  readonly #names = new Map<string, string>();
  readonly #cleaning: Cleaning;

  constructor(cleaning: Cleaning) {
    this.#cleaning = cleaning;
  }

  /** Notes may name somebody who is told of elsewhere alone. */
  learnNames(aboutDocument: string): void {
    for (const [, name = ""] of aboutDocument.matchAll(madeBy)) this.#nameFor(name);
  }

  async clean(markup: string): Promise<string> {
    const whole = withoutSections(markup, ["<![CDATA[", "]]>"], escaped);
    const plain = withoutSections(whole, ["<!--", "-->"], () => "");
    const start = plain.indexOf("<");
    const cleaned = await mapInSteps(piecesOf(plain.slice(start)), (piece) => this.#piece(piece));
    return plain.slice(0, start) + cleaned.join("");
  }

  #piece(piece: string): string {
    const paragraphs: Words[][] = [[]];
    const tags: { tag: string; text: string; read: string; words: Words }[] = [];
    let length = 0;
    for (const [found, tag = "", text = ""] of piece.matchAll(tagAndText)) {
      length += found.length;
      const element = /^[?!]/.test(tag) ? "" : withoutPrefix(/^[^\s/]*/.exec(tag)?.[0] ?? "");
      const read = readable(text);
      const words = { text: read };
      const own = this.#person(element, tag, text);
      const isEnd = /^\/(?:\w+:)?(?:p|h|si|c)$/.test(tag) || code.test(element);
      if (isEnd) paragraphs.push([]);
      if (own === undefined) paragraphs.at(-1)?.push(words);
      tags.push({
        tag: element ? this.#tag(element, tag) : tag,
        text: own ?? text,
        read,
        words,
      });
      if (code.test(element)) paragraphs.push([]);
    }
    // What isn't understood might tell anything.
    if (length !== piece.length) throw new Error(cannotClean);
    const { redact, clean } = this.#cleaning;
    const read = paragraphs.map((words) => words.map(({ text }) => text).join("")).join("\n");
    if (!redact && hasShareSecret(read)) throw new Error(needsReview);
    cleanParagraphs(paragraphs, clean);
    return tags
      .map(({ tag, text, read, words }) => {
        return `<${tag}>${words.text === read ? text : escaped(words.text)}`;
      })
      .join("");
  }

  #tag(element: string, tag: string): string {
    if (!tag.includes("=")) return tag;
    return tag.replace(attribute, (found, name: string, quoted: string) => {
      const value = quoted.slice(1, -1);
      // It leads to the settings of somebody's printer.
      if (element === "pageSetup" && name === "r:id") return "";
      const shown = value && this.#attribute(element, tag, name, value);
      return shown === value ? found : ` ${name}=${quoted[0]}${shown}${quoted[0]}`;
    });
  }

  #attribute(element: string, tag: string, name: string, value: string): string {
    if (name.startsWith("xmlns")) return value;
    const own = withoutPrefix(name);
    const isName = people.test(element) && /^(?:name|displayName)$/.test(own);
    if (isName || personAttribute.test(own)) return this.#nameFor(value);
    if (blankAttribute.test(own) || (dataSource.test(element) && dataPlace.test(own))) return "";
    if (own === "Target" && /TargetMode=["']External/.test(tag)) {
      return webAddress.test(value) && shownRelation.test(tag)
        ? this.#address(value)
        : lastName(value);
    }
    if (own === "href" && /^(?:file:|\/|[A-Za-z]:[\\/]|(?:\.\.\/){2})/.test(value)) {
      return lastName(value);
    }
    return /[\\/]/.test(value) ? this.#cleaning.cleanCode(value) : value;
  }

  /** An address with a secret leads no further than to its host: no program opens a file with a damaged one. */
  #address(value: string): string {
    if (!hasShareSecret(value)) return value;
    if (!this.#cleaning.redact) throw new Error(needsReview);
    return value.replace(/^([a-z]+:\/\/)(?:[^/?#]*@)?([^/?#]*)[^]*$/i, "$1$2/");
  }

  /** A text that tells of people or their computer, as it goes out. */
  #person(element: string, tag: string, text: string): string | undefined {
    if (element === "author" || element === "creator") return text && this.#nameFor(text);
    if (element.endsWith("-initials")) return "";
    if (element === "config-item" && ownSettings.test(tag)) return "";
    if (element === "binary-data") return text;
    // Notes in a table begin with a line that names who wrote them.
    const [line, written = ""] = /^([^:\n]{1,200}):(?=\s*$|\n|&#10;)/.exec(text) ?? [];
    const name = line && this.#names.get(written);
    return name && `${name}:${this.#cleaning.clean(text.slice(line.length))}`;
  }

  #nameFor(person: string): string {
    // Newer notes have a number here, by which they are found.
    if (person.startsWith("tc=")) return person;
    const name = this.#names.get(person) ?? `Author ${this.#names.size + 1}`;
    this.#names.set(person, name);
    return name;
  }
}
