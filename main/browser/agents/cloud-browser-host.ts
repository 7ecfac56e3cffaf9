import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { appendFile, mkdir, open, realpath, rm, stat, writeFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { BrowserScope } from "./agent-tab.ts";
import { browserToolSchemas, type BrowserToolName } from "./browser-tools.ts";
import type { BrowserUse } from "./browser-use.ts";
import type { BrowserResult } from "./browser-result.ts";
import type { DownloadRecord } from "./agent-downloads.ts";

/** Bytes in one message. */
const largestChunk = 2 ** 20;
const largestUpload = 64 * 2 ** 20;

interface Upload {
  path: string;
  size: number;
  sha256: string;
  isComplete: boolean;
}

/** What the agent of one turn elsewhere may reach on this computer: the files that it sent or got itself. */
interface TurnFiles {
  root: string;
  uploads: Map<string, Upload>;
  downloads: Map<string, string>;
}

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");
const scopeError = () => new Error("scope");

/** Lets agents of chats that live in the cloud work in the browser of this computer. */
export class CloudBrowserHost {
  readonly #folder: string;
  readonly #agents: Pick<BrowserUse, "callAndWait" | "endTurn" | "handovers">;
  readonly #turns = new Map<string, Promise<TurnFiles>>();
  /** Turns of which the cloud wants to hear. */
  readonly #active = new Set<string>();
  /** Chunks are written one after the other. */
  #writing: Promise<unknown> = Promise.resolve();

  constructor(home: string, agents: Pick<BrowserUse, "callAndWait" | "endTurn" | "handovers">) {
    this.#folder = join(home, "workspaces", "browser-mesh");
    this.#agents = agents;
  }

  owns(uid: string, chatId: string, turnId: string): boolean {
    return this.#active.has(keyOf(uid, chatId, turnId));
  }

  async request(uid: string, request: BridgeRequest, signal: AbortSignal): Promise<unknown> {
    const { method, chatId, turnId = "" } = request;
    const params = isRecord(request.params) ? request.params : {};
    if (!method.startsWith("bridge.browser.")) throw scopeError();
    if (method === "bridge.browser.answer") {
      const { id, decision } = params;
      const accepted = await this.#agents.handovers.resolve(chatId, textOf(id), decision, uid);
      return { accepted };
    }
    const key = keyOf(uid, chatId, turnId);
    const turn = await this.#filesOf(key);
    if (method === "bridge.browser.end") {
      await this.#agents.endTurn(chatId, turnId);
      this.#active.delete(key);
      return { ended: true };
    }
    if (method === "bridge.browser.transfer") {
      if (params.operation !== "write") return readDownload(turn, params);
      const written = this.#writing.then(() => writeUpload(turn, params));
      this.#writing = written.catch(() => undefined);
      return written;
    }
    const validateFile = (path: string) => ownUpload(turn, path);
    const scope = { chatId, turnId, accountId: uid, workspace: turn.root, validateFile };
    return this.#call(turn, scope, params, signal);
  }

  async stop(): Promise<void> {
    const isUsed = this.#turns.size > 0;
    this.#turns.clear();
    this.#active.clear();
    if (isUsed) await rm(this.#folder, { recursive: true, force: true });
  }

  async #call(
    turn: TurnFiles,
    scope: BrowserScope,
    params: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<BrowserResult> {
    const name = textOf(params.name);
    if (!isToolName(name)) throw scopeError();
    const args = browserToolSchemas[name].parse(params.arguments ?? {});
    const sent =
      "paths" in args ? { ...args, paths: args.paths.map((id) => uploadOf(turn, id).path) } : args;
    const result = await this.#agents.callAndWait(scope, name, sent, signal);
    const { downloads } = result;
    if (!Array.isArray(downloads)) return result;
    const told = (downloads as DownloadRecord[]).map((download) => {
      const transferId = sha256(download.workspacePath);
      turn.downloads.set(transferId, download.workspacePath);
      return { ...download, transferId };
    });
    return { ...result, downloads: told };
  }

  #filesOf(key: string): Promise<TurnFiles> {
    let turn = this.#turns.get(key);
    if (!turn) {
      const root = join(this.#folder, key);
      turn = mkdir(root, { recursive: true, mode: 0o700 }).then(async () => ({
        root: await realpath(root),
        uploads: new Map<string, Upload>(),
        downloads: new Map<string, string>(),
      }));
      this.#turns.set(key, turn);
      this.#active.add(key);
      turn.catch(() => this.#turns.delete(key));
    }
    return turn;
  }
}

const keyOf = (...ids: readonly [uid: string, chatId: string, turnId: string]) =>
  sha256(JSON.stringify(ids));

const isToolName = (name: string): name is BrowserToolName =>
  Object.hasOwn(browserToolSchemas, name);

function uploadOf({ uploads }: TurnFiles, transferId: string): Upload {
  const upload = uploads.get(transferId);
  if (!upload?.isComplete) throw scopeError();
  return upload;
}

async function ownUpload({ root, uploads }: TurnFiles, path: string): Promise<string> {
  const real = await realpath(resolve(root, path));
  const isOwn = [...uploads.values()].some((upload) => upload.isComplete && upload.path === real);
  if (!isOwn) throw scopeError();
  return real;
}

async function writeUpload(turn: TurnFiles, params: Record<string, unknown>) {
  const transferId = textOf(params.transferId);
  const upload = turn.uploads.get(transferId) ?? (await beginUpload(turn, transferId, params));
  const { path, size } = upload;
  const { size: before } = await stat(path);
  if (before !== params.offset) throw new Error("conflict");
  const bytes = Buffer.from(textOf(params.data), "base64");
  const received = before + bytes.length;
  if (bytes.length > largestChunk || received > size) throw scopeError();
  await appendFile(path, bytes);
  if (received === size) {
    if ((await digestOf(path)) !== upload.sha256) throw new Error("integrity");
    upload.isComplete = true;
  }
  return { received, complete: upload.isComplete };
}

async function beginUpload(
  { root, uploads }: TurnFiles,
  transferId: string,
  { offset, size, sha256: digest, name: given }: Record<string, unknown>,
): Promise<Upload> {
  const isSize = typeof size === "number" && Number.isInteger(size) && size >= 0;
  const name = basename(textOf(given)) || "file";
  const isFirst = transferId !== "" && offset === 0 && textOf(digest) !== "";
  if (!isFirst || !isSize || size > largestUpload || name === "." || name === "..") {
    throw scopeError();
  }
  const folder = join(root, "uploads", sha256(transferId).slice(0, 16));
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, name);
  await writeFile(path, "", { flag: "wx", mode: 0o600 });
  const upload = { path, size, sha256: textOf(digest), isComplete: false };
  uploads.set(transferId, upload);
  return upload;
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
  return hash.digest("hex");
}

async function readDownload({ downloads }: TurnFiles, params: Record<string, unknown>) {
  const path = downloads.get(textOf(params.transferId));
  const { offset } = params;
  if (!path || typeof offset !== "number" || !Number.isInteger(offset) || offset < 0) {
    throw scopeError();
  }
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const { buffer, bytesRead } = await file.read(Buffer.alloc(largestChunk), {
      position: offset,
    });
    return { data: buffer.toString("base64", 0, bytesRead), offset, size };
  } finally {
    await file.close();
  }
}
