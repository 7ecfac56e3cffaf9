import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  realpathSync,
  type Stats,
} from "node:fs";
import { isAbsolute, join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod";
import { isInside } from "../../files/inside.ts";
import { sha256OfFile } from "./file-digest.ts";

/** The agents that an application package may include ready to run. */
export type IncludedAgent = "codex" | "claude";
const includedAgents = ["codex", "claude"] as const;

const fileSchema = z.object({
  path: z.string().refine(isSafePath),
  bytes: z.number().int().min(0).max(Number.MAX_SAFE_INTEGER),
  mode: z.number().int().min(0).max(0o777),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});

export interface IncludedEngine {
  version: string;
  integrity: string;
  packageName: string;
  packageVersion: string;
  url: string;
  entrypoint: string;
  files: z.infer<typeof fileSchema>[];
}

export interface BundledRuntimeLock {
  format: 1;
  platform: string;
  arch: string;
  engines: Record<IncludedAgent, IncludedEngine>;
}

/** A path that can only lead to something inside the folder that it is joined with. */
export function isSafePath(path: string): boolean {
  if (isAbsolute(path) || /[\\\0]/.test(path)) return false;
  return path.split("/").every((part) => part !== "" && part !== "." && part !== "..");
}

function readJson(path: string): unknown {
  return JSON.parse(readFileSync(path, "utf8"));
}

/** Whether the package that these resources belong to must bring its agents along. */
export function requiresIncludedAgents(resources: string): boolean {
  const description = join(resources, "..", "..", "package.json");
  if (!existsSync(description)) return false;
  const { runtimeDelivery } = readJson(description) as { runtimeDelivery?: unknown };
  return runtimeDelivery === "bundled-first-v1";
}

/** Ties the included files to one lock. Members count in the order in which the file has them. */
export function runtimeLockDigest(lock: BundledRuntimeLock): string {
  return sha256(JSON.stringify(lock));
}

/** Reads the inventory of the included agents and holds it against the pinned official packages. */
export function readBundledRuntimeLock(resources: string): BundledRuntimeLock {
  const lock = readJson(join(resources, "bundled-runtimes.json")) as BundledRuntimeLock;
  if (lock.format !== 1 || lock.platform !== process.platform || lock.arch !== process.arch) {
    throw new Error("Included agent artifacts are not qualified for this platform.");
  }
  for (const agent of includedAgents) {
    const manifest = readJson(join(resources, `${agent}.json`)) as Partial<IncludedEngine>;
    checkEngine(lock.engines?.[agent], manifest);
  }
  return lock;
}

function checkEngine(engine: IncludedEngine | undefined, manifest: Partial<IncludedEngine>): void {
  const pinned =
    engine !== undefined &&
    engine.version === manifest.version &&
    engine.integrity === manifest.integrity &&
    engine.packageName === manifest.packageName &&
    engine.packageVersion === (manifest.packageVersion ?? manifest.version) &&
    engine.url === manifest.url &&
    engine.entrypoint === (manifest.entrypoint ?? "claude") &&
    isSafePath(engine.entrypoint) &&
    Array.isArray(engine.files) &&
    engine.files.length > 0;
  if (!pinned) {
    throw new Error("Included agent provenance does not match its pinned official artifact.");
  }
  const files = z.array(fileSchema).safeParse(engine.files).data ?? [];
  const paths = new Set(files.map((file) => file.path));
  if (paths.size < engine.files.length) {
    throw new Error("Included agent file inventory is invalid.");
  }
  if (!paths.has(engine.entrypoint)) {
    throw new Error("Included agent entry point is missing from its inventory.");
  }
}

/** Trees whose contents were proven, with the state of their files at that moment. */
const verified = new Map<string, string>();
const maximumVerified = 16;

/**
 * Proves that a folder holds exactly the files of its inventory. File contents are read again only
 * after the state of a file has changed; the result stands for that state.
 */
export function verifyBundledRuntimeTree(
  folder: string,
  engine: IncludedEngine,
  { allowExtraFiles = false, cache = true } = {},
): string {
  if (!lstatSync(folder).isDirectory()) {
    throw new Error("Included agent directory was redirected.");
  }
  const root = realpathSync(folder);
  const states = engine.files.map((file) => stateOf(root, file));
  if (!allowExtraFiles) refuseExtraFiles(root, new Set(engine.files.map((file) => file.path)));

  const key = `${root}:${sha256(JSON.stringify(engine))}`;
  const fingerprint = sha256(states.join("\n"));
  if (cache && verified.get(key) === fingerprint) return fingerprint;
  for (const file of engine.files) {
    if (sha256OfFile(join(root, file.path)) !== file.sha256) {
      throw new Error("Included agent differs from its pinned official bytes.");
    }
  }
  if (cache) rememberVerified(key, fingerprint);
  return fingerprint;
}

function rememberVerified(key: string, fingerprint: string): void {
  verified.set(key, fingerprint);
  const [oldest] = verified.keys();
  if (verified.size > maximumVerified && oldest !== undefined) verified.delete(oldest);
}

function stateOf(root: string, file: IncludedEngine["files"][number]): string {
  const path = join(root, file.path);
  const status = lstatSync(path);
  if (!isListedFile(status, file) || !isInside(root, realpathSync(path))) {
    throw new Error("Included agent file identity or permissions changed.");
  }
  const { dev, ino, size, mtimeMs, ctimeMs, mode } = status;
  return [file.path, dev, ino, size, mtimeMs, ctimeMs, mode].join(":");
}

function isListedFile(status: Stats, file: IncludedEngine["files"][number]): boolean {
  return status.isFile() && status.size === file.bytes && (status.mode & 0o777) === file.mode;
}

function refuseExtraFiles(root: string, known: ReadonlySet<string>, folder = ""): void {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = folder === "" ? entry.name : `${folder}/${entry.name}`;
    if (entry.isSymbolicLink()) throw new Error("Included agent contains an unexpected link.");
    if (entry.isDirectory()) refuseExtraFiles(root, known, path);
    else if (!entry.isFile() || !known.has(path)) {
      throw new Error("Included agent contains unknown files.");
    }
  }
}

/** The proven executable of an agent that the package includes; nothing when it includes none. */
export function findIncludedAgent(agent: IncludedAgent, resources: string): string | undefined {
  const root = join(resources, "..", "bundled-runtimes");
  const required = requiresIncludedAgents(resources);
  const status = lstatSync(root, { throwIfNoEntry: false });
  if (!status && !required) return undefined;
  if (!status) {
    throw new Error(
      "This Zundra package is missing its included agents. Reinstall the verified package.",
    );
  }
  if (!status.isDirectory()) throw new Error("The included runtime root was redirected.");

  const lock = readBundledRuntimeLock(resources);
  checkProvenance(join(root, "BUNDLE.json"), lock);
  const engine = lock.engines[agent];
  const folder = join(root, agent);
  verifyBundledRuntimeTree(folder, engine);
  const executable = join(folder, engine.entrypoint);
  accessSync(executable, constants.X_OK);
  return executable;
}

function checkProvenance(marker: string, lock: BundledRuntimeLock): void {
  if (!lstatSync(marker).isFile()) throw new Error("Included runtime provenance was redirected.");
  const { format, lockSha256 } = readJson(marker) as { format?: unknown; lockSha256?: unknown };
  if (format !== 1 || lockSha256 !== runtimeLockDigest(lock)) {
    throw new Error("Included runtime provenance is unknown.");
  }
}
