import { randomUUID } from "node:crypto";
import { lstatSync, realpathSync, type Stats } from "node:fs";
import { open, rm } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { type ByteRange, readMediaByteRanges } from "@zundra/gateway/media-ranges";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { isPortablePath, pathBaseName } from "@zundra/protocol/paths";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { credentialPath } from "@zundra/protocol/secrets";
import { isInside } from "../files/inside.ts";
import { inBackground } from "../in-background.ts";
import { type BridgeContext, BridgeError, type FileWorker, type MountGrant } from "./context.ts";
import { exactBase64 } from "./exact-base64.ts";
import { type GrantRecord, GrantsFile, mostGrants } from "./grants-file.ts";
import { authorizeMount, isInPlace, isSameFolder } from "./mount-admission.ts";
import { makeOwnFolder, ownFolder, removeUnusedFolders } from "./own-folders.ts";
import { BridgeFiles } from "./worker/bridge-files.ts";
import { folderIdentity, isDataless, lastingIdentity } from "./worker/entry-status.ts";

const MiB = 1024 * 1024;
const previewBytes = 24 * MiB;
const exportBytes = 64 * MiB;
/** Characters of Base64. */
const longestContent = 64 * MiB;

const grantId = "context-local:";
const grantPath = "zundra-local-context:";
const referenceId = "context-ref:";
const referencePath = "zundra-context-reference:";
/** Begins the paths by which the service reaches into a grant. */
const contextFolder = "@context/";

interface Grant extends GrantRecord {
  files: FileWorker;
}

/** What makes a grant, save its folder's worker. */
export type NewGrant = Omit<GrantRecord, "key"> & { chatId: string };

type Outcome = Pick<ChatAttachment, "kind" | "name" | "size">;

/** Files and folders of this computer that a chat may use without a copy of them going anywhere. */
export class LocalGrants {
  readonly #context: BridgeContext;
  readonly #workspaceForChat: (chatId: string) => string | undefined;
  readonly #file: GrantsFile;
  readonly #grants: Map<string, Grant>;

  /** `workspaceForChat` gives the folder that a chat works in, if it is mounted and still in its place. */
  constructor(
    context: BridgeContext,
    workspaceForChat: (chatId: string) => string | undefined,
    onProblem: (error: unknown) => void,
  ) {
    this.#context = context;
    this.#workspaceForChat = workspaceForChat;
    this.#file = new GrantsFile(context);
    const records = this.#file.read(onProblem);
    this.#grants = new Map(records.map((record) => [record.key, withWorker(asToday(record))]));
    inBackground(removeUnusedFolders(context.folder));
  }

  /** A folder of the chat's own mount is only pointed at. */
  folder(workspaceId: string, chatId: string, path: string): ChatAttachment {
    const mount = authorizeMount(path);
    const own = this.#context.mounts.get(workspaceId);
    if (own && !own.closed && isInside(own.record.root, mount.root)) {
      const inner = relative(own.record.root, mount.root).split(sep).join("/");
      if (isPortablePath(inner)) return referenceTo(inner);
    }
    const about = { kind: "folder", name: basename(path), size: 0 } as const;
    return this.add({ workspaceId, chatId, mount: asGrant(mount) }, about);
  }

  file(workspaceId: string, chatId: string, path: string): ChatAttachment {
    if (!workspaceId) throw new BridgeError("scope");
    const real = realpathSync.native(path);
    const [name, only] = [basename(path), basename(real)];
    refuseSecrets(name, only);
    const status = lstatSync(real);
    if (!status.isFile()) throw new BridgeError("scope");
    const mount = asGrant(authorizeMount(dirname(real)));
    const about = { kind: kindOf(name), name, size: status.size };
    return this.add({ workspaceId, chatId, mount, only }, about);
  }

  /** Keeps what was pasted or dropped, since it is no file yet. */
  async content(
    workspaceId: string,
    chatId: string,
    { name, dataBase64 }: { name: string; dataBase64: string },
  ): Promise<ChatAttachment> {
    const only = pathBaseName(name).replace(unfitForNames, "_");
    const hasLength = dataBase64.length > 0 && dataBase64.length <= longestContent;
    if (!workspaceId || !hasLength || !only || /^\.{1,2}$/.test(only)) {
      throw new BridgeError("scope");
    }
    if (credentialPath(only)) throw new BridgeError("scope");
    const temporary = await makeOwnFolder(this.#context.folder);
    try {
      const size = await writeContent(join(temporary, only), dataBase64);
      const about = { kind: kindOf(only), name: only, size };
      return this.add({ workspaceId, chatId, mount: ownFolder(temporary), only, temporary }, about);
    } catch (error) {
      await rm(temporary, { recursive: true, force: true });
      throw error;
    }
  }

  /** Gives it, and keeps that in the file; if it can't be kept, nothing was given. */
  add({ chatId, ...grant }: NewGrant, { kind, name, size }: Outcome): ChatAttachment {
    if (this.#grants.size >= mostGrants) throw new BridgeError("unavailable");
    const id = randomUUID();
    const key = `${chatId}:${id}`;
    this.#grants.set(key, withWorker({ key, ...grant }));
    try {
      this.#save();
    } catch (error) {
      this.#grants.delete(key);
      throw error;
    }
    const sourceId = contextFolder + id;
    const reference = { kind: "folder", token: `@${name}`, sourceId } as const;
    return {
      id: grantId + id,
      name,
      path: grantPath + id,
      kind,
      size,
      ...(kind === "folder" && { reference }),
    };
  }

  /** Reads a single file that was given to the chat. */
  async read(
    chatId: string,
    handle: string,
    maximumBytes = previewBytes,
  ): Promise<{ bytes: Buffer }> {
    const prefix = [grantPath, grantId].find((start) => handle.startsWith(start));
    const grant = prefix && this.#grants.get(`${chatId}:${handle.slice(prefix.length)}`);
    if (!grant || grant.only === undefined) throw new BridgeError("scope");
    return this.#readWhole(grant.files, "readGrantedRange", grant.only, maximumBytes);
  }

  /** Where the attachments of a turn really are. One that can't be used fails all. */
  resolve(
    workspaceId: string,
    chatId: string,
    attachments: readonly ChatAttachment[],
  ): ChatAttachment[] {
    const root = this.#workspaceForChat(chatId);
    const mount = this.#context.mounts.get(workspaceId);
    if (root === undefined || mount?.record.root !== root) throw new BridgeError("scope");
    return attachments.map((attachment) =>
      attachment.id.startsWith(referenceId)
        ? { ...attachment, path: placeOf(root, attachment.path) }
        : { ...attachment, ...this.#placeOfGrant(workspaceId, chatId, attachment) },
    );
  }

  /** Whether the chat can still use what it was given, or what it points at in its own folder. */
  isThere(chatId: string, attachment: ChatAttachment): boolean {
    try {
      this.resolve(this.#mountOf(chatId).record.id, chatId, [attachment]);
      return true;
    } catch {
      return false;
    }
  }

  async readForExport(chatId: string, attachment: ChatAttachment): Promise<{ bytes: Buffer }> {
    const mount = this.#mountOf(chatId);
    const { id, root } = mount.record;
    const [found] = this.resolve(id, chatId, [attachment]);
    if (!found || found.kind === "folder") throw new BridgeError("scope");
    if (!attachment.id.startsWith(referenceId)) {
      return this.read(chatId, attachment.path, exportBytes);
    }
    const path = relative(root, found.path).split(sep).join("/");
    return this.#readWhole(mount.io, "readRange", path, exportBytes);
  }

  /** Serves what the service asks of a grant: to read and to list, only for the chat that it was given to. */
  async serve(request: Pick<BridgeRequest, "chatId" | "method" | "params">): Promise<unknown> {
    const { grant, path } = this.#reach(request);
    const { method, params } = request;
    const { files, only } = grant;
    if (method === "bridge.fs.list") {
      if (only === undefined) return files.call("list", { directory: path || undefined });
      if (path === "") return [{ name: only, path: only, kind: "file" }];
    }
    const isRange = method === "bridge.fs.read-range";
    if (!isRange && method !== "bridge.fs.read") throw new BridgeError("scope");
    if (only === undefined) return files.call(isRange ? "readRange" : "read", { ...params, path });
    if (path !== only) throw new BridgeError("scope");
    return files.call(isRange ? "readGrantedRange" : "readGranted", { ...params, path });
  }

  /** For a search, which isn't made here. */
  folderOf(request: Pick<BridgeRequest, "chatId" | "params">): {
    mount: MountGrant;
    directory?: string;
  } {
    const { grant, path } = this.#reach(request);
    if (grant.only !== undefined) throw new BridgeError("scope");
    return { mount: grant.mount, ...(path && { directory: path }) };
  }

  /** The chat has gone. */
  async revoke(chatId: string): Promise<void> {
    // The id behind it has no colon, but a chat's own may have.
    await this.#remove(({ key }) => key.slice(0, key.lastIndexOf(":")) === chatId);
  }

  /** The folder of the chats that it was given to isn't mounted any more. */
  async release(workspaceId: string): Promise<void> {
    await this.#remove((grant) => grant.workspaceId === workspaceId);
  }

  /** Ends the work. What was given stays so, for drafts and chats refer to it. */
  async close(): Promise<void> {
    const grants = [...this.#grants.values()];
    this.#grants.clear();
    await Promise.all(grants.map(({ files }) => files.close()));
  }

  #mountOf(chatId: string) {
    const mount = [...this.#context.mounts.values()].find(
      ({ record, closed }) =>
        !closed && (record.chatId === chatId || record.chatIds?.includes(chatId)),
    );
    if (!mount) throw new BridgeError("scope");
    return mount;
  }

  async #remove(isMeant: (grant: Grant) => boolean): Promise<void> {
    const removed = [...this.#grants.values()].filter(isMeant);
    if (removed.length === 0) return;
    for (const { key } of removed) this.#grants.delete(key);
    this.#save();
    for (const { files, temporary, mount } of removed) {
      await files.close().catch(() => {});
      if (temporary !== undefined && isInPlace(mount)) await rm(temporary, { recursive: true });
    }
  }

  #save(): void {
    this.#file.write([...this.#grants.values()].map(({ files: _files, ...record }) => record));
  }

  /** The grant that a request names, and the path in it. */
  #reach({ chatId, params }: Pick<BridgeRequest, "chatId" | "params">): {
    grant: Grant;
    path: string;
  } {
    const path = params.path ?? params.directory;
    if (typeof path !== "string" || !path.startsWith(contextFolder)) throw new BridgeError("scope");
    const [id = "", ...inner] = path.slice(contextFolder.length).split("/");
    const grant = this.#grants.get(`${chatId}:${id}`);
    if (!grant) throw new BridgeError("scope");
    return { grant, path: inner.join("/") };
  }

  #placeOfGrant(
    workspaceId: string,
    chatId: string,
    { id, path }: ChatAttachment,
  ): Pick<ChatAttachment, "path" | "size"> {
    const own = id.startsWith(grantId) ? id.slice(grantId.length) : "";
    const grant = this.#grants.get(`${chatId}:${own}`);
    const isGiven = grant?.workspaceId === workspaceId && path === grantPath + own;
    if (!grant || !isGiven || !isInPlace(grant.mount)) throw new BridgeError("scope");
    const place = join(grant.mount.root, grant.only ?? "");
    const status = statusOf(place);
    const isKind = grant.only === undefined ? status.isDirectory() : status.isFile();
    if (!isKind) throw new BridgeError("scope");
    return { path: place, size: status.isFile() ? status.size : 0 };
  }

  #readWhole(
    files: FileWorker,
    operation: string,
    path: string,
    maximumBytes: number,
  ): Promise<{ bytes: Buffer }> {
    const read = async (offset: number, length: number, version?: string) =>
      (await files.call(operation, { path, offset, length, version })) as ByteRange;
    return readMediaByteRanges(read, this.#context.stopped, maximumBytes);
  }
}

/** A chat can have many, and each is read once, from its beginning to its end. */
const workerRestMs = 5000;

function withWorker(record: GrantRecord): Grant {
  return { ...record, files: new BridgeFiles(record.mount, workerRestMs) };
}

const asGrant = ({ root, identity, cloudAllowed }: MountGrant): GrantRecord["mount"] => ({
  root,
  identity,
  policy: "local",
  ...(cloudAllowed === false && { cloudAllowed }),
});

/** The folder's disk may have another number since it was mounted anew. */
function asToday(record: GrantRecord): GrantRecord {
  const { root, identity } = record.mount;
  try {
    const now = folderIdentity(root);
    const isSame = lastingIdentity(now).isSure && isSameFolder(now, identity);
    return isSame ? { ...record, mount: { ...record.mount, identity: now } } : record;
  } catch {
    return record;
  }
}

function statusOf(path: string): Stats {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) throw new BridgeError("scope");
  if (isDataless(path, status)) throw new BridgeError("unhydrated_files");
  return status;
}

function referenceTo(path: string): ChatAttachment {
  const token = `@${path}/`;
  return {
    id: referenceId + randomUUID(),
    name: token,
    path: referencePath + path,
    kind: "folder",
    size: 0,
    reference: { kind: "folder", token, sourceId: path },
  };
}

/** Where a reference into the chat's own folder leads now. */
function placeOf(root: string, reference: string): string {
  const path = reference.startsWith(referencePath) ? reference.slice(referencePath.length) : "";
  if (!isPortablePath(path)) throw new BridgeError("scope");
  statusOf(join(root, path));
  const place = realpathSync.native(join(root, path));
  if (place !== root && !isInside(root, place)) throw new BridgeError("scope");
  statusOf(place);
  return place;
}

/** Some system refuses them in a name. */
// oxlint-disable-next-line no-control-regex -- they are what must go
const unfitForNames = /[<>:"/\\|?*\u0000-\u001f]/g;

const imageName = /\.(?:png|jpe?g|gif|webp)$/i;
const kindOf = (name: string): "image" | "file" => (imageName.test(name) ? "image" : "file");

function refuseSecrets(...names: string[]): void {
  if (names.some((name) => credentialPath(name))) {
    throw new Error("Sensitive credential files are excluded from reference attachments.");
  }
}

async function writeContent(path: string, dataBase64: string): Promise<number> {
  const file = await open(path, "wx", 0o600);
  let size = 0;
  try {
    for await (const bytes of exactBase64(dataBase64)) {
      await file.writeFile(bytes);
      size += bytes.length;
    }
  } finally {
    await file.close();
  }
  return size;
}
