import { createHash, type Hash } from "node:crypto";
import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";
import * as z from "zod/mini";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { safeIntegerSchema, sha256HexSchema } from "@zundra/protocol/schemas";
import { credentialPath } from "@zundra/protocol/secrets";
import { inBackground } from "../in-background.ts";
import { type BridgeContext, BridgeError } from "./context.ts";
import type { LocalGrants } from "./local-grants.ts";
import { makeOwnFolder, ownFolder, storedBytes } from "./own-folders.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";

const MiB = 1024 * 1024;
const largestFile = 64 * MiB;
const largestTogether = 128 * MiB;
/** Of all that was ever received and is still here. */
const mostReceived = 2048 * MiB;
const mostPending = 8;
const chunkBytes = MiB / 2;
const lifetimeMs = 600_000;
const mostResults = 256;
const sweepMs = 60_000;

/** It must be the name of one file on every system. */
// oxlint-disable-next-line no-control-regex -- they are what is refused
const unfitName = /[<>:"/\\|?*\u0000-\u001f]|^\.{0,2}$/;

const beginSchema = z.object({
  name: z.string().check(z.refine((name) => !unfitName.test(name) && !credentialPath(name))),
  size: safeIntegerSchema.check(z.gte(1), z.lte(largestFile)),
  sha256: sha256HexSchema,
  kind: z._default(z.enum(["file", "folder"]), "file"),
});
type Announced = z.infer<typeof beginSchema>;

const writeSchema = z.object({
  offset: safeIntegerSchema,
  data: z.string().check(z.minLength(1), z.maxLength(Math.ceil(chunkBytes / 3) * 4)),
});

interface Pending extends Announced {
  folder: string;
  file: FileHandle;
  /** Of all bytes that have come. */
  hash: Hash;
  offset: number;
  until: number;
}

interface Done {
  until: number;
  result: ChatAttachment;
}

type Place = Pick<BridgeRequest, "workspaceId" | "chatId">;

const imageName = /\.(?:png|jpe?g|gif|webp|avif)$/i;

/**
 * Receives files and folders for chats whose files stay on this device. What comes lies in a private folder of its own
 * until it is whole and its hash is right; then the folder is given to the chat.
 */
export class AttachmentTransfers {
  readonly #context: Pick<BridgeContext, "now" | "folder">;
  readonly #grants: LocalGrants;
  readonly #pending = new Map<string, Pending>();
  readonly #done = new Map<string, Done>();
  readonly #sweep = setInterval(() => {
    inBackground(this.#inOrder(() => this.#dropExpired()));
  }, sweepMs).unref();
  #last: Promise<unknown> = Promise.resolve();
  /** Bytes; nothing before the first transfer. */
  #received: number | undefined;

  constructor(context: Pick<BridgeContext, "now" | "folder">, grants: LocalGrants) {
    this.#context = context;
    this.#grants = grants;
  }

  /** Takes one step of a transfer. Whoever lost an answer may send the same step again. */
  handle({ workspaceId, chatId, params }: Place & Pick<BridgeRequest, "params">): Promise<unknown> {
    const { transferId, operation } = params;
    const key = JSON.stringify([workspaceId, chatId, transferId]);
    return this.#inOrder(async () => {
      await this.#dropExpired();
      if (typeof transferId !== "string") throw new BridgeError("scope");
      if (operation === "cancel") {
        await this.#drop(key);
        return { cancelled: true };
      }
      const done = this.#done.get(key);
      if (done) return done.result;
      if (operation === "begin") return this.#begin(key, checked(beginSchema, params));
      const transfer = this.#pending.get(key);
      if (!transfer) throw new BridgeError("expired");
      transfer.until = this.#context.now() + lifetimeMs;
      if (operation === "write") return write(transfer, checked(writeSchema, params));
      const isWhole = operation === "commit" && transfer.offset === transfer.size;
      if (!isWhole) throw new BridgeError("conflict");
      return this.#commit(key, transfer, { workspaceId, chatId });
    });
  }

  async close(): Promise<void> {
    clearInterval(this.#sweep);
    await this.#inOrder(async () => {
      for (const key of this.#pending.keys()) await this.#drop(key);
      this.#done.clear();
    });
  }

  #inOrder<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(step);
    this.#last = result.catch(() => {});
    return result;
  }

  async #begin(key: string, announced: Announced): Promise<{ offset: number }> {
    const known = this.#pending.get(key);
    if (known) {
      const fields = ["name", "size", "sha256", "kind"] as const;
      if (fields.every((field) => known[field] === announced[field]))
        return { offset: known.offset };
      throw new BridgeError("conflict");
    }
    const sizes = [...this.#pending.values()].map(({ size }) => size);
    const together = sizes.reduce((sum, size) => sum + size, announced.size);
    if (sizes.length >= mostPending || together > largestTogether) {
      throw new BridgeError("unavailable");
    }
    await this.#expectRoom(together);
    const folder = await makeOwnFolder(this.#context.folder);
    try {
      const file = await open(join(folder, announced.name), "wx+", 0o600);
      const until = this.#context.now() + lifetimeMs;
      const hash = createHash("sha256");
      this.#pending.set(key, { ...announced, folder, file, hash, offset: 0, until });
    } catch (error) {
      await rm(folder, { recursive: true, force: true });
      throw error;
    }
    return { offset: 0 };
  }

  /** Chats that are gone have taken theirs with them: it is counted anew before anything is refused. */
  async #expectRoom(more: number): Promise<void> {
    const isTooMuch = () => (this.#received ?? Infinity) + more > mostReceived;
    if (isTooMuch()) this.#received = await storedBytes(this.#context.folder);
    if (isTooMuch()) throw new BridgeError("unavailable");
  }

  async #commit(key: string, transfer: Pending, place: Place): Promise<ChatAttachment> {
    try {
      if (transfer.hash.digest("hex") !== transfer.sha256) throw new BridgeError("conflict");
      await transfer.file.close();
      const result = await this.#adopt(transfer, place);
      this.#pending.delete(key);
      this.#received = (this.#received ?? 0) + transfer.size;
      this.#done.set(key, { until: this.#context.now() + lifetimeMs, result });
      const [oldest] = this.#done.keys();
      if (oldest !== undefined && this.#done.size > mostResults) this.#done.delete(oldest);
      return result;
    } catch (error) {
      await this.#drop(key);
      throw error;
    }
  }

  async #adopt({ folder, name, size, kind }: Pending, place: Place): Promise<ChatAttachment> {
    const grant = { ...place, mount: ownFolder(folder), temporary: folder };
    if (kind === "file") {
      const about = { kind: imageName.test(name) ? "image" : "file", name, size } as const;
      return this.#grants.add({ ...grant, only: name }, about);
    }
    const files = new BridgeFiles(grant.mount);
    try {
      await files.call("unpackFolder", { name });
    } finally {
      await files.close();
    }
    return this.#grants.add(grant, { kind, name, size });
  }

  async #dropExpired(): Promise<void> {
    const now = this.#context.now();
    for (const [key, { until }] of this.#pending) if (until < now) await this.#drop(key);
    for (const [key, { until }] of this.#done) if (until < now) this.#done.delete(key);
  }

  async #drop(key: string): Promise<void> {
    const transfer = this.#pending.get(key);
    this.#pending.delete(key);
    if (!transfer) return;
    await transfer.file.close();
    await rm(transfer.folder, { recursive: true, force: true });
  }
}

function checked<Schema extends z.ZodMiniType>(schema: Schema, params: unknown): z.output<Schema> {
  const result = schema.safeParse(params);
  if (!result.success) throw new BridgeError("scope", { cause: result.error });
  return result.data;
}

async function write(
  transfer: Pending,
  { offset, data }: z.infer<typeof writeSchema>,
): Promise<{ offset: number }> {
  const bytes = Buffer.from(data, "base64");
  const fits = bytes.length <= chunkBytes && offset + bytes.length <= transfer.size;
  if (!fits || bytes.toString("base64") !== data) throw new BridgeError("scope");
  if (offset > transfer.offset) throw new BridgeError("conflict");
  if (offset < transfer.offset) {
    const there = Buffer.alloc(bytes.length);
    const { bytesRead } = await transfer.file.read(there, 0, there.length, offset);
    const isRepeated = bytesRead === bytes.length && there.equals(bytes);
    if (!isRepeated) throw new BridgeError("conflict");
    return { offset: transfer.offset };
  }
  for (let at = 0; at < bytes.length;) {
    const { bytesWritten } = await transfer.file.write(bytes, at, bytes.length - at, offset + at);
    at += bytesWritten;
  }
  transfer.hash.update(bytes);
  transfer.offset += bytes.length;
  return { offset: transfer.offset };
}
