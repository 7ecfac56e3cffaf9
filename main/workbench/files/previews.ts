import { type Dirent, existsSync, realpathSync, type Stats, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, dirname, extname, isAbsolute, join, resolve } from "node:path";
import { isOfficeExtension } from "@zundra/gateway/office-preview";
import type { OfficePreview } from "@zundra/gateway/office-preview/office-preview";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { FilePreview, FolderEntry } from "@zundra/protocol/records/files";
import { secretKindOf } from "@zundra/protocol/secrets";
import { UserError } from "@zundra/protocol/user-error";
import { decodeText } from "@zundra/system/decode-text";
import { listFolder } from "@zundra/system/list-folder";
import { readSteadyFile } from "@zundra/system/read-steady-file";
import { doInSteps, mapInSteps } from "@zundra/system/steps";
import { isWithin } from "../../files/inside.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { RuntimeSkill } from "../contracts/runtime-contract.ts";
import { realSkillFile } from "./attachments.ts";
import { type ChatScope } from "./chat-scope.ts";
import { firstInOrder } from "./first-in-order.ts";
import { HtmlBundler } from "./html-bundler.ts";
import { extensionOf, imageTypeOf, mediaTypeOf } from "./media-types.ts";
import { readOfficeInThread } from "./office-thread.ts";
import { withoutPlace } from "./path-texts.ts";
import { recordedFile } from "./recorded-files.ts";

const megabyte = 1024 * 1024;
const limits = {
  image: 25 * megabyte,
  media: 64 * megabyte,
  pdf: 32 * megabyte,
  office: 16 * megabyte,
  text: megabyte,
} as const;
const mostEntries = 500;
const longestLink = 8192;
/** The first collator of a process takes several milliseconds, which the start needn't wait for. */
let byName: Intl.Collator | undefined;

/** A file as it goes to a page, which makes its data address. */
export interface FileData {
  bytes: Uint8Array;
  type: string;
}

/** As pages know it, but with the data itself in place of its address. */
export type LocalPreview = Omit<FilePreview, "dataUrl"> & { data?: FileData };

export interface PreviewsOptions {
  store: ChatStore;
  scope: ChatScope;
  skills: () => readonly RuntimeSkill[];
  /** An agent has read this file of a skill in the chat. */
  hasReadSkillFile: (chat: ChatRecord, path: string) => boolean;
}

/** What pages show of the files of a chat. */
export class Previews {
  readonly #options: PreviewsOptions;
  readonly #bundler: HtmlBundler;

  constructor(options: PreviewsOptions) {
    this.#options = options;
    this.#bundler = new HtmlBundler(options.scope);
  }

  async image(chatId: string, path: string, imageReadId?: string): Promise<FileData> {
    const { store, scope } = this.#options;
    const chat = await scope.open(chatId);
    const kept = imageReadId && store.imageReads.sdkImageReadSnapshot(chat, path, imageReadId);
    const isGone = !existsSync(resolve(scope.folderOf(chat), path));
    if (kept && isGone) return { bytes: kept.bytes, type: kept.mimeType };
    const real = scope.file(chatId, path);
    const type = imageTypeOf(real);
    if (!type || statSync(real).size > limits.image) throw new UserError("error.imageUnavailable");
    return this.#read(chatId, real, type, limits.image);
  }

  async media(chatId: string, path: string): Promise<FileData> {
    await this.#options.scope.open(chatId);
    const real = this.#options.scope.file(chatId, path);
    const type = mediaTypeOf(real);
    if (!type || statSync(real).size > limits.media) {
      throw new Error("This media cannot be previewed or exceeds the local limit.");
    }
    return this.#read(chatId, real, type, limits.media);
  }

  async readFilePreview(
    chatId: string,
    path: string,
    { literalPath = false, metadataOnly = false } = {},
  ): Promise<LocalPreview> {
    if (typeof path !== "string" || path === "") throw new UserError("error.invalidPath");
    const chat = await this.#options.scope.open(chatId);
    const cleaned = literalPath ? path : this.#withoutPlace(chatId, path);
    let real: string;
    try {
      real = this.#options.scope.file(chatId, cleaned, literalPath);
    } catch (error) {
      const skill = this.#skillFile(chat, cleaned);
      const isGone = (error as NodeJS.ErrnoException).code === "ENOENT" && !literalPath;
      const recorded = isGone && !skill ? recordedFile(chat, path) : undefined;
      if (recorded) {
        const size = Buffer.byteLength(recorded.content);
        return this.#text(chat, recorded.path, recorded.content.slice(0, limits.text), size);
      }
      if (!skill) throw error;
      return this.#describe(chat, skill, metadataOnly, () => skill);
    }
    return this.#describe(chat, real, metadataOnly, this.#allowed(chatId));
  }

  /** "Ticket #12" may be a file, or a line of one. */
  #withoutPlace(chatId: string, path: string): string {
    const file = withoutPlace(path);
    if (file === path) return path;
    try {
      this.#options.scope.file(chatId, path, true);
      return path;
    } catch {
      return file;
    }
  }

  /** A link between web pages leads only to another page in the chat's own folder. */
  async readHtmlPreviewLink(
    chatId: string,
    sourcePath: string,
    text: string,
  ): Promise<LocalPreview & { fragment: string }> {
    if (text.length > longestLink) throw new UserError("error.invalidPath");
    const link = text.trim();
    // oxlint-disable-next-line no-control-regex -- they have no place in a link
    if (!link || /[\u0000-\u001f\\]|^[a-z][a-z\d+.-]*:|^\//i.test(link)) {
      throw new UserError("canvas.linkUnavailable");
    }
    const chat = await this.#options.scope.open(chatId);
    const root = realpathSync(this.#options.scope.folderOf(chat));
    const source = pageInside(root, resolve(root, sourcePath));
    const target = decodePath(/^[^?#]*/.exec(link)?.[0] ?? "");
    const candidate = target ? resolve(dirname(source), target) : source;
    if (!isWithin(root, candidate)) throw new UserError("error.outsideScope");
    const preview = await this.readFilePreview(chatId, pageInside(root, candidate));
    const isWhole = preview.kind === "text" && !("truncated" in preview && preview.truncated);
    if (!isWhole) throw new UserError("canvas.linkUnavailable");
    return { ...preview, fragment: /#(.*)$/s.exec(link)?.[1] ?? "" };
  }

  async #describe(
    chat: ChatRecord,
    path: string,
    metadataOnly: boolean,
    allowed: (path: string) => string,
  ): Promise<LocalPreview> {
    if (secretKindOf(basename(path))) throw new UserError("error.outsideScope");
    const status = await stat(path);
    const preview = await this.#preview(chat, path, status, metadataOnly, allowed);
    return { ...preview, modified: status.mtimeMs };
  }

  async #preview(
    chat: ChatRecord,
    path: string,
    status: Stats,
    metadataOnly: boolean,
    allowed: (path: string) => string,
  ): Promise<LocalPreview> {
    if (status.isDirectory()) return this.#folder(chat, path);
    if (!status.isFile()) throw new UserError("error.invalidPath");
    const file = { path, name: basename(path), ext: extensionOf(path), size: status.size };
    if (metadataOnly) return { kind: "binary", ...file };
    const shown = await this.#shownAsItIs(chat, path, status);
    if (shown) return { ...file, ...shown };
    const office = await this.#office(path, status.size, allowed);
    if (office) return { kind: file.ext.slice(1), ...file, ...office } as LocalPreview;
    const start = { maximumBytes: limits.text, mayCut: true, allowed };
    const content = decodeText(await readSteadyFile(path, start));
    if (content === undefined) return { kind: "binary", ...file };
    return this.#text(chat, path, content, status.size);
  }

  async #office(path: string, size: number, allowed: (path: string) => string) {
    const extension = extensionOf(path);
    if (!isOfficeExtension(extension) || size > limits.office) return undefined;
    const bytes = await readSteadyFile(path, { maximumBytes: limits.office, allowed });
    const office = await readOfficeInThread(bytes, extension).catch(() => undefined);
    return office && holdsSomething(office) ? office : undefined;
  }

  /** Pictures, sound, films and PDFs: the page has what shows them. */
  async #shownAsItIs(chat: ChatRecord, path: string, { size }: Stats) {
    const image = imageTypeOf(path);
    if (image && image !== "image/avif") {
      return { kind: "image", data: await this.image(chat.id, path) } as const;
    }
    const type = mediaTypeOf(path);
    if (type && size <= limits.media) {
      const kind = type.startsWith("audio/") ? "audio" : "video";
      return { kind, data: await this.#read(chat.id, path, type, limits.media) } as const;
    }
    if (extensionOf(path) !== ".pdf" || size > limits.pdf) return undefined;
    const data = await this.#read(chat.id, path, "application/pdf", limits.pdf);
    return { kind: "pdf", data } as const;
  }

  /** `size` is that of the whole file, of which `content` may be the beginning. */
  async #text(
    chat: ChatRecord,
    path: string,
    content: string,
    size: number,
  ): Promise<LocalPreview> {
    const ext = extensionOf(path);
    const truncated = size > limits.text;
    const isPage = !truncated && [".html", ".htm", ".xhtml"].includes(ext);
    const previewContent = isPage ? await this.#bundler.bundle(chat, path, content) : "";
    return {
      kind: "text",
      path,
      name: basename(path),
      ext,
      size,
      content,
      truncated,
      ...(previewContent && { previewContent }),
    } as LocalPreview;
  }

  async #folder(chat: ChatRecord, path: string): Promise<LocalPreview> {
    const all = withoutSecrets(await listFolder(path));
    const shown = await doInSteps(firstInOrder(all, mostEntries + 1, byKindAndName));
    const entries = await mapInSteps(shown.slice(0, mostEntries), ({ name }) =>
      this.#entry(chat, join(path, name), name),
    );
    return {
      kind: "directory",
      path,
      name: basename(path),
      ext: "",
      size: 0,
      entries: entries.filter((entry) => entry !== undefined),
      truncated: shown.length > mostEntries,
    } as LocalPreview;
  }

  #entry(chat: ChatRecord, path: string, name: string): FolderEntry | undefined {
    try {
      const real = this.#options.scope.file(chat.id, path, true);
      if (secretKindOf(basename(real))) return undefined;
      const status = statSync(real);
      if (status.isDirectory()) return { name, path, kind: "directory" };
      return { name, path, kind: status.isFile() ? "file" : "unavailable" };
    } catch {
      return { name, path, kind: "unavailable" };
    }
  }

  /** The texts of skills lie elsewhere, and may be read where an agent works by them. */
  #skillFile(chat: ChatRecord, path: string): string | undefined {
    const { skills, hasReadSkillFile } = this.#options;
    try {
      const real = realpathSync(resolve(chat.cwd ?? "/", path));
      const isSkill =
        skills().some((skill) => realSkillFile(skill.path) === real) ||
        hasReadSkillFile(chat, real);
      return isSkill ? real : undefined;
    } catch {
      return undefined;
    }
  }

  #allowed(chatId: string): (path: string) => string {
    return (path) => this.#options.scope.file(chatId, path, true);
  }

  async #read(chatId: string, path: string, type: string, maximumBytes: number): Promise<FileData> {
    const allowed = this.#allowed(chatId);
    return { bytes: await readSteadyFile(path, { maximumBytes, allowed }), type };
  }
}

function* withoutSecrets(entries: readonly Dirent[]): Generator<Dirent> {
  for (const entry of entries) if (!secretKindOf(entry.name)) yield entry;
}

function byKindAndName(a: Dirent, b: Dirent): number {
  const folders = Number(b.isDirectory()) - Number(a.isDirectory());
  byName ??= new Intl.Collator();
  return folders || byName.compare(a.name, b.name);
}

function holdsSomething(office: OfficePreview): boolean {
  if ("sheets" in office) return office.sheets.length > 0;
  return !("slides" in office) || office.slides.length > 0;
}

/** The real path of a web page in the folder. */
function pageInside(root: string, path: string): string {
  const real = realpathSync(path);
  const isPage = /^\.html?$/i.test(extname(real)) && !secretKindOf(basename(real));
  if (!isPage || !isWithin(root, real)) throw new UserError("error.outsideScope");
  return real;
}

function decodePath(text: string): string {
  let path: string;
  try {
    path = decodeURIComponent(text);
  } catch (error) {
    throw new UserError("error.invalidPath", {}, { cause: error });
  }
  // oxlint-disable-next-line no-control-regex -- they have no place in a path
  if (/[\u0000-\u001f\\]/.test(path) || isAbsolute(path)) throw new UserError("error.invalidPath");
  return path;
}
