import { createHash, randomBytes } from "node:crypto";
import { lstatSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { type ByteRange, readMediaByteRanges } from "@zundra/gateway/media-ranges";
import { isRecord } from "@zundra/protocol/values";
import { isInside } from "../../files/inside.ts";
import { artifactDirectory, type TurnOwner } from "../../workbench/tools/turn-artifacts.ts";
import { BridgeError, type FileWorker } from "../context.ts";
import { ownFolder } from "../own-folders.ts";
import { authorizeMount } from "../mount-admission.ts";
import { BridgeFiles } from "../worker/bridge-files.ts";

const MiB = 1024 * 1024;
const mostFiles = 32;
const largestFile = 64 * MiB;
const largestTotal = 128 * MiB;

/** Whose tool is called. */
export interface MediaOwner extends TurnOwner {
  /** The real path of a file that the chat may read; fails for any other. */
  validateReference?: ((path: string) => string) | undefined;
}

/** What the cloud is told of a file: it reads the bytes when it needs them. */
interface OfferedFile {
  name: string;
  workspacePath: string;
  size: number;
  sha256: string;
}

/** Files that go between this computer and tools that work in the cloud, as long as a turn runs. */
export class TurnMedia {
  readonly #root: string;
  /** In which the turn's agent works. */
  folder = "";
  /** By the handles under which the cloud asks for them. */
  readonly #offered = new Map<string, { files: FileWorker; name: string }>();

  constructor(root: string) {
    this.#root = root;
  }

  /** Lets the cloud read the files of this computer that a call names. Nothing when it names none. */
  async offer(
    args: unknown,
    owner: MediaOwner,
    signal: AbortSignal,
  ): Promise<Record<string, OfferedFile> | undefined> {
    const references = [...new Set(localReferences(args))];
    if (references.length === 0) return undefined;
    if (references.length > mostFiles) throw new BridgeError("too_many_media_inputs");
    const offered: [string, OfferedFile][] = [];
    let left = largestTotal;
    for (const reference of references) {
      if (!owner.validateReference) throw new BridgeError("scope");
      const path = owner.validateReference(reference);
      const status = lstatSync(path);
      left -= status.size;
      if (!status.isFile() || status.size > largestFile || left < 0) {
        throw new BridgeError("invalid_media_input");
      }
      offered.push([reference, await this.#offerFile(path, status.size, signal)]);
    }
    return Object.fromEntries(offered);
  }

  async read(ref: string, range: object): Promise<unknown> {
    const offered = this.#offered.get(ref);
    if (!offered) throw new BridgeError("scope");
    return offered.files.call("readRange", { ...range, path: offered.name });
  }

  /** Saves the files that came with a result, and lets the result speak of where they are now. */
  async keep(result: Record<string, unknown>, owner: TurnOwner): Promise<unknown> {
    const { artifacts } = result;
    const places = new Map<string, string>();
    for (const artifact of Array.isArray(artifacts) ? (artifacts as unknown[]) : []) {
      const { relPath, dataB64 } = isRecord(artifact) ? artifact : {};
      const name = madeFile.exec(String(relPath))?.[1];
      if (name === undefined || /^\.{1,2}$/.test(name) || typeof dataB64 !== "string") {
        throw new BridgeError("invalid_tool_artifact");
      }
      const bytes = Buffer.from(dataB64, "base64");
      if (bytes.length > largestFile) throw new BridgeError("tool_artifact_too_large");
      const path = join(artifactDirectory(this.#root, owner), name);
      await writeFile(path, bytes, { flag: "wx", mode: 0o600 });
      places.set(String(relPath), path);
    }
    return relocated(result, places);
  }

  async forget(): Promise<void> {
    const offered = [...this.#offered.values()];
    this.#offered.clear();
    await Promise.allSettled(offered.map(({ files }) => files.close()));
  }

  async #offerFile(path: string, size: number, signal: AbortSignal): Promise<OfferedFile> {
    const folder = dirname(path);
    // Nobody mounts the program's own folders, but what the chat was given lies there, and so may what it works on.
    const isOwn = [this.#root, this.folder].some((own) => isInside(own, path));
    const grant = isOwn ? ownFolder(folder) : authorizeMount(folder);
    const files = new BridgeFiles({ ...grant, policy: "local" });
    const name = basename(path);
    const workspacePath = `@device-media/${randomBytes(24).toString("hex")}`;
    this.#offered.set(workspacePath, { files, name });
    const read = async (offset: number, length: number, version?: string) =>
      (await files.call("readRange", { path: name, offset, length, version })) as ByteRange;
    const { bytes } = await readMediaByteRanges(read, signal, largestFile);
    if (bytes.length !== size) throw new BridgeError("media_changed");
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    return { name, workspacePath, size, sha256 };
  }
}

const madeFile = /^\.zundra-artifacts\/([^/\\]+)$/;
const isLocal = (value: unknown): value is string =>
  typeof value === "string" && !/^https?:\/\//i.test(value);
const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Every file of this computer that a tool's arguments name. */
export function localReferences(args: unknown): string[] {
  if (!isRecord(args)) return [];
  const { path, url, paths, reference_paths, tasks, inputs, batch } = args;
  const own = [path, url, ...listIn(paths), ...listIn(reference_paths)].filter(isLocal);
  const inner = [tasks, inputs, batch].flatMap(listIn);
  const parts = inner.map((part) => (isRecord(part) && part.arguments) || part);
  return [...own, ...parts.flatMap(localReferences)];
}

/** The same value with the files' new places, also in texts that hold JSON, and without the files themselves. */
function relocated(value: unknown, places: ReadonlyMap<string, string>): unknown {
  if (typeof value === "string") return places.get(value) ?? relocatedText(value, places);
  if (Array.isArray(value)) return value.map((part) => relocated(part, places));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => name !== "artifacts")
      .map(([name, part]) => [name, relocated(part, places)]),
  );
}

function relocatedText(text: string, places: ReadonlyMap<string, string>): string {
  if (!/^[{[]/.test(text)) return text;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return text;
  }
  const changed = JSON.stringify(relocated(value, places));
  return changed === JSON.stringify(value) ? text : changed;
}
