import { basename, dirname, extname, resolve } from "node:path";
import {
  attributeOf,
  cssAddress,
  elementsOf,
  type HtmlElement,
  matchesOf,
  replaceEach,
} from "@zundra/protocol/html-elements";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { secretKindOf } from "@zundra/protocol/secrets";
import { isRecord } from "@zundra/protocol/values";
import { readSteadyFile } from "@zundra/system/read-steady-file";
import { nextStep } from "@zundra/system/steps";
import { isWithin } from "../../files/inside.ts";
import { type ChatScope } from "./chat-scope.ts";
import { recordedFile } from "./recorded-files.ts";

const largestAsset = 4 * 1024 * 1024;
const deepestImport = 4;
const mostLookups = 2000;
const mostBytes = 64 * 1024 * 1024;

/** Ends at the next such word: what stands between can't be one. */
const namedImport =
  /(\b(?:import|export)\s(?:(?!\b(?:im|ex)port\b)[\w$*,\s{}]){1,4000}?\sfrom\s*|\bimport\s*)(["'])([^"'\n]+)\2()/g;
const dynamicImport = /(\bimport\(\s*)(["'])([^"'\n]+)\2(\s*\))/g;

const types: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
  ".bmp": "image/bmp",
  ".avif": "image/avif",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".m4a": "audio/mp4",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".json": "application/json",
};

interface TextAsset {
  path: string;
  content: string;
}

/** The page that is being bundled, and where its parts may come from. */
interface Page {
  chat: ChatRecord;
  path: string;
  /** Real folders of the chat. Whatever else it may read has no place in a page that uses the network. */
  folders: readonly string[];
  imports: readonly (readonly [name: string, target: string])[];
  /** How many more references are looked for, and how much may still come of them. */
  lookups: number;
  bytes: number;
}

function mayTake(page: Page, size: number): boolean {
  if (size > page.bytes) return false;
  page.bytes -= size;
  return true;
}

/**
 * Writes a page's own files into it, so that it can be shown where no file can be read. What can't be found
 * or isn't allowed stays as it was written.
 */
export class HtmlBundler {
  readonly #scope: ChatScope;

  constructor(scope: ChatScope) {
    this.#scope = scope;
  }

  async bundle(chat: ChatRecord, path: string, html: string): Promise<string> {
    const page: Page = {
      chat,
      path,
      folders: this.#scope.folders(chat),
      imports: readImportMap(html),
      lookups: mostLookups,
      bytes: mostBytes,
    };
    const folder = dirname(path);
    let text = await replaceEach(html, elementsOf(html, "link"), ({ open }) =>
      this.#styleSheet(page, open),
    );
    text = await replaceEach(text, elementsOf(text, "style", true), async (element) => {
      const { all, open, body, close } = element;
      if (/\sdata-inlined-href\b/i.test(open)) return all;
      return open + (await this.#css(page, body, folder)) + close;
    });
    text = await replaceEach(text, elementsOf(text, "script", true), (element) =>
      this.#script(page, element),
    );
    const media = elementsOf(text, "img|source|audio|video");
    return replaceEach(text, media, async ({ open: tag }) => {
      const source = attributeOf(tag, "src");
      const data = source && (await this.#dataAddress(page, source.value, folder));
      return data ? tag.replace(source.all, () => `src="${data}"`) : tag;
    });
  }

  async #styleSheet(page: Page, tag: string): Promise<string> {
    const href = attributeOf(tag, "href");
    const isStyle = /\bstylesheet\b/i.test(attributeOf(tag, "rel")?.value ?? "");
    const sheet = isStyle && href && (await this.#text(page, href.value, dirname(page.path)));
    if (!sheet) return tag;
    const css = await this.#css(page, sheet.content, dirname(sheet.path));
    const text = css.replace(/<\/style/gi, "<\\/style");
    // What else the link says holds for the sheet as well: for which media it is, for one.
    const open = tag
      .replace(href.all, () => `data-inlined-href="${quoted(href.value)}"`)
      .replace(/^<link/i, "<style");
    return `${open}\n${text}\n</style>`;
  }

  async #script(page: Page, { all, open, body }: HtmlElement): Promise<string> {
    const source = attributeOf(open, "src");
    const type = attributeOf(open, "type")?.value.toLowerCase() ?? "";
    const isModule = type === "module";
    if (source) {
      const script = await this.#text(page, source.value, dirname(page.path));
      if (!script) return all;
      const chain = [page.path, script.path];
      const text = await this.#modules(page, script.content, dirname(script.path), chain);
      const from = `data-inlined-src="${quoted(source.value)}"`;
      // A script in the page itself runs at once, whatever it says of waiting for the rest.
      const waits = /^$|javascript/.test(type) && isDeferred(open);
      const place = waits ? `src="${scriptAddress(text)}" ${from}` : from;
      const tag = open.replace(integrity, "").replace(source.all, () => place);
      return `${tag}${waits ? "" : `\n${withoutEnd(text)}\n`}</script>`;
    }
    if (!isModule || !body) return all;
    const text = await this.#modules(page, body, dirname(page.path), [page.path]);
    return text === body ? all : `${open}${withoutEnd(text)}</script>`;
  }

  #css(page: Page, css: string, folder: string): Promise<string> {
    return replaceEach(css, matchesOf(css, cssAddress), async ({ all, groups }) => {
      const data = await this.#dataAddress(page, groups.find(Boolean) ?? "", folder);
      return data ? `url("${data}")` : all;
    });
  }

  async #modules(
    page: Page,
    script: string,
    folder: string,
    chain: readonly string[],
    depth = 0,
  ): Promise<string> {
    if (depth > deepestImport) return script;
    const inline = async ({ all, groups }: { all: string; groups: readonly unknown[] }) => {
      const [before, mark, name, after] = groups.map(String) as [string, string, string, string];
      const target = mapped(page, name);
      if (target && /^(?:https?|data|blob):/i.test(target))
        return before + mark + target + mark + after;
      const asset = await this.#text(page, target ?? name, folder);
      if (!asset || chain.includes(asset.path)) return all;
      const next = [...chain, asset.path];
      const text = await this.#modules(page, asset.content, dirname(asset.path), next, depth + 1);
      // Scripts import data as well, which the browser takes only by its own type.
      const isData = extname(asset.path) === ".json";
      const data = scriptAddress(text, isData ? "application/json" : "text/javascript");
      return before + mark + data + mark + after;
    };
    const text = await replaceEach(script, matchesOf(script, namedImport), inline);
    return replaceEach(text, matchesOf(text, dynamicImport), inline);
  }

  async #dataAddress(page: Page, reference: string, folder: string): Promise<string | undefined> {
    const path = await this.#find(page, reference, folder);
    const type = path && types[extname(path).toLowerCase()];
    const bytes = type && (await this.#read(page, path));
    return bytes ? `data:${type};base64,${bytes.toString("base64")}` : undefined;
  }

  async #text(page: Page, reference: string, folder: string): Promise<TextAsset | undefined> {
    const path = await this.#find(page, reference, folder);
    const bytes = path && (await this.#read(page, path));
    if (bytes) return { path, content: bytes.toString() };
    for (const candidate of candidatesOf(reference, folder)) {
      const recorded = recordedFile(page.chat, candidate);
      const size = recorded && Buffer.byteLength(recorded.content);
      if (size !== undefined && size <= largestAsset && mayTake(page, size)) return recorded;
    }
    return undefined;
  }

  async #find(page: Page, reference: string, folder: string): Promise<string | undefined> {
    if (page.lookups <= 0) return undefined;
    page.lookups -= 1;
    await nextStep();
    for (const candidate of candidatesOf(reference, folder)) {
      const path = this.#scope.tryFile(page.chat.id, candidate);
      if (path && page.folders.some((root) => isWithin(root, path))) return path;
    }
    return undefined;
  }

  async #read(page: Page, path: string): Promise<Buffer | undefined> {
    const allowed = (asked: string) => this.#scope.file(page.chat.id, asked, true);
    const maximumBytes = Math.min(largestAsset, page.bytes);
    const bytes = await readSteadyFile(path, { maximumBytes, allowed }).catch(() => undefined);
    return bytes && mayTake(page, bytes.length) ? bytes : undefined;
  }
}

/** Absolute paths of the computer, as opposed to those of a site. */
const systemFolder =
  /^\/(?:Users|private|var|tmp|Volumes|opt|home|Applications|System|Library|etc)\//i;

/** Where a reference in a page may lead on this computer. */
function candidatesOf(reference: string, folder: string): string[] {
  const trimmed = reference.trim();
  if (/^(?:https?:|data:|blob:|javascript:|mailto:|tel:|file:|\/\/|#)/i.test(trimmed)) return [];
  const path = /^[^?#]*/.exec(trimmed)?.[0].trim() ?? "";
  if (!path || systemFolder.test(path) || secretKindOf(basename(path))) return [];
  const names = [...new Set([path, decoded(path)])].flatMap((name) =>
    extname(name) ? [name] : [name, `${name}.js`, `${name}.mjs`],
  );
  return names.map((name) => resolve(folder, name.replace(/^\/+/, "")));
}

/** Pages write "my%20photo.png" for a file "my photo.png". */
function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

function readImportMap(html: string): [string, string][] {
  const script = [...elementsOf(html, "script", true)].find(
    ({ open }) => attributeOf(open, "type")?.value.toLowerCase() === "importmap",
  );
  try {
    const map: unknown = JSON.parse(script?.body ?? "");
    if (!isRecord(map) || !isRecord(map.imports)) return [];
    return Object.entries(map.imports).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string" && entry[1] !== "",
    );
  } catch {
    return [];
  }
}

function mapped({ imports }: Page, name: string): string | undefined {
  const whole = imports.find(([key]) => key === name);
  if (whole) return whole[1];
  const folder = imports.find(([key]) => key.endsWith("/") && name.startsWith(key));
  return folder && folder[1] + name.slice(folder[0].length);
}

const scriptAddress = (text: string, type = "text/javascript") =>
  `data:${type};charset=utf-8;base64,${Buffer.from(text).toString("base64")}`;

/** Tells what a file must be to the byte; what is written into a page has changed on the way. */
const integrity = /\sintegrity\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+)/i;

const isDeferred = (tag: string) =>
  /\s(?:defer|async)(?=[\s=/>])/i.test(tag.replace(/"[^"]*"|'[^']*'/g, '""'));

const quoted = (text: string) => text.replaceAll('"', "&quot;");
const withoutEnd = (script: string) => script.replace(/<\/script/gi, "<\\/script");
