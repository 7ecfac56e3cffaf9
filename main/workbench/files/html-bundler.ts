import { basename, dirname, extname, resolve } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { isRecord } from "@zundra/protocol/values";
import { readSteadyFile } from "@zundra/system/read-steady-file";
import { type ChatScope, isWithin } from "./chat-scope.ts";
import { recordedFile } from "./recorded-files.ts";
import { isSecretName } from "./secret-names.ts";

const largestAsset = 4 * 1024 * 1024;
const deepestImport = 4;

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
    };
    const folder = dirname(path);
    let text = await replaceEach(html, /<link\b[^>]*>/gi, ([tag]) => this.#styleSheet(page, tag));
    text = await replaceEach(text, /(<style\b[^>]*>)([^]*?)(<\/style\s*>)/gi, async (parts) => {
      const [all, open = "", css = "", close = ""] = parts;
      if (/\sdata-inlined-href\b/i.test(open)) return all;
      return open + (await this.#css(page, css, folder)) + close;
    });
    text = await replaceEach(text, /(<script\b[^>]*>)([^]*?)<\/script\s*>/gi, (parts) =>
      this.#script(page, parts),
    );
    return replaceEach(text, /<(?:img|source|audio|video)\b[^>]*>/gi, async ([tag]) => {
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
    return `<style data-inlined-href="${quoted(href.value)}">\n${text}\n</style>`;
  }

  async #script(page: Page, [all, open = "", body = ""]: readonly string[]): Promise<string> {
    const source = attributeOf(open, "src");
    const isModule = attributeOf(open, "type")?.value.toLowerCase() === "module";
    if (source) {
      const script = await this.#text(page, source.value, dirname(page.path));
      if (!script) return all ?? "";
      const chain = [page.path, script.path];
      const text = await this.#modules(page, script.content, dirname(script.path), chain);
      const type = isModule ? ' type="module"' : "";
      const from = `data-inlined-src="${quoted(source.value)}"`;
      return `<script${type} ${from}>\n${withoutEnd(text)}\n</script>`;
    }
    if (!isModule || !body) return all ?? "";
    const text = await this.#modules(page, body, dirname(page.path), [page.path]);
    return text === body ? (all ?? "") : `${open}${withoutEnd(text)}</script>`;
  }

  #css(page: Page, css: string, folder: string): Promise<string> {
    const addresses = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^)'"\s]*))\s*\)/gi;
    return replaceEach(css, addresses, async ([all, one, two, three]) => {
      const data = await this.#dataAddress(page, one ?? two ?? three ?? "", folder);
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
    const inline = async ([
      all,
      before = "",
      mark = "",
      name = "",
      after = "",
    ]: readonly string[]) => {
      const target = mapped(page, name);
      if (target && /^(?:https?|data|blob):/i.test(target))
        return before + mark + target + mark + after;
      const asset = await this.#text(page, target ?? name, folder);
      if (!asset || chain.includes(asset.path)) return all ?? "";
      const next = [...chain, asset.path];
      const text = await this.#modules(page, asset.content, dirname(asset.path), next, depth + 1);
      const data = `data:text/javascript;charset=utf-8;base64,${Buffer.from(text).toString("base64")}`;
      return before + mark + data + mark + after;
    };
    const named =
      /(\b(?:import|export)\s+[\w$*,\s{}]{1,4000}?\sfrom\s*|\bimport\s*)(["'])([^"'\n]+)\2()/g;
    const dynamic = /(\bimport\(\s*)(["'])([^"'\n]+)\2(\s*\))/g;
    return replaceEach(await replaceEach(script, named, inline), dynamic, inline);
  }

  async #dataAddress(page: Page, reference: string, folder: string): Promise<string | undefined> {
    const path = this.#find(page, reference, folder);
    const type = path && types[extname(path).toLowerCase()];
    const bytes = type && (await this.#read(page, path));
    return bytes ? `data:${type};base64,${bytes.toString("base64")}` : undefined;
  }

  async #text(page: Page, reference: string, folder: string): Promise<TextAsset | undefined> {
    const path = this.#find(page, reference, folder);
    const bytes = path && (await this.#read(page, path));
    if (bytes) return { path, content: bytes.toString() };
    for (const candidate of candidatesOf(reference, folder)) {
      const recorded = recordedFile(page.chat, candidate);
      if (recorded && Buffer.byteLength(recorded.content) <= largestAsset) return recorded;
    }
    return undefined;
  }

  #find(page: Page, reference: string, folder: string): string | undefined {
    for (const candidate of candidatesOf(reference, folder)) {
      const path = this.#scope.tryFile(page.chat.id, candidate);
      if (path && page.folders.some((root) => isWithin(root, path))) return path;
    }
    return undefined;
  }

  #read({ chat }: Page, path: string): Promise<Buffer | undefined> {
    const allowed = (asked: string) => this.#scope.file(chat.id, asked, true);
    return readSteadyFile(path, { maximumBytes: largestAsset, allowed }).catch(() => undefined);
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
  if (!path || systemFolder.test(path) || isSecretName(basename(path))) return [];
  const candidate = resolve(folder, path.replace(/^\/+/, ""));
  return extname(path) ? [candidate] : [candidate, `${candidate}.js`, `${candidate}.mjs`];
}

function readImportMap(html: string): [string, string][] {
  const script = /<script\b[^>]*\btype\s*=\s*["']?importmap\b[^>]*>([^]*?)<\/script/i.exec(html);
  try {
    const map: unknown = JSON.parse(script?.[1] ?? "");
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

function attributeOf(tag: string, name: string): { all: string; value: string } | undefined {
  const pattern = new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, "i");
  const found = pattern.exec(tag);
  return found ? { all: found[0], value: found[1] ?? found[2] ?? found[3] ?? "" } : undefined;
}

const quoted = (text: string) => text.replaceAll('"', "&quot;");
const withoutEnd = (script: string) => script.replace(/<\/script/gi, "<\\/script");

/** Like `replace`, for replacements that take their time. */
async function replaceEach(
  text: string,
  pattern: RegExp,
  replacement: (match: RegExpExecArray) => Promise<string>,
): Promise<string> {
  const parts: string[] = [];
  let end = 0;
  for (const match of text.matchAll(pattern)) {
    parts.push(text.slice(end, match.index), await replacement(match));
    end = match.index + match[0].length;
  }
  return parts.join("") + text.slice(end);
}
