import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { secureRuntimeDirectory } from "@zundra/system/private-folders";
import { replaceFile } from "@zundra/system/replace-file";

/** The tool's own folders for one kind of account. */
export interface ClaudeFolders {
  root: string;
  /** Its settings, sessions and sign-in. */
  config: string;
  /** What it takes for the user's home. */
  user: string;
}

const markerName = ".zundra-runtime.json";
const foldersBelow = ["config", "user", "native", "native/config", "native/user"];

/**
 * The home of one version of Claude Code: no other version reads what it has written. It lies apart from the
 * user's own Claude Code.
 */
export class ClaudeEngineHome {
  readonly path: string;
  readonly #engines: string;
  readonly #version: string;

  constructor(runtime: string, version: string) {
    this.#engines = join(runtime, "engines");
    this.#version = version;
    this.path = join(this.#engines, version);
  }

  /** Fails with a sentence when something else stands there, and changes nothing. */
  check(): void {
    const paths = [markerName, ...foldersBelow].map((name) => join(this.path, name));
    if ([this.#engines, this.path, ...paths].some(isLink)) {
      throw new Error("Claude private data contains a redirect; existing files were preserved.");
    }
    const marker = join(this.path, markerName);
    if (existsSync(marker)) {
      const content = contentOf(marker);
      // What is damaged says nothing, and the folder's name tells the version, too.
      if (content !== undefined && !isMarkerOf(this.#version, content)) {
        throw new Error("Unknown Claude runtime data format; existing files were preserved.");
      }
    } else if (existsSync(this.path) && readdirSync(this.path).length > 0) {
      throw new Error("Unidentified Claude runtime data was preserved.");
    }
  }

  /** The folders for the user's own account, or for work on Gemini; made where they are missing. */
  open(isNative: boolean): ClaudeFolders {
    this.check();
    const marker = join(this.path, markerName);
    if (existsSync(marker) && contentOf(marker) === undefined) rmSync(marker);
    if (!existsSync(marker)) {
      mkdirSync(this.path, { recursive: true, mode: 0o700 });
      secureRuntimeDirectory(this.path);
      const text = JSON.stringify({ format: 1, engineVersion: this.#version });
      replaceFile(marker, text, { onlyNew: true });
    }
    const root = isNative ? join(this.path, "native") : this.path;
    const folders = { root, config: join(root, "config"), user: join(root, "user") };
    for (const folder of Object.values(folders))
      mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folders;
  }
}

const isLink = (path: string) =>
  lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

/** Nothing for a damaged one. */
function contentOf(marker: string): unknown {
  try {
    return JSON.parse(readFileSync(marker, "utf8"));
  } catch {
    return undefined;
  }
}

const isMarkerOf = (version: string, marker: unknown) =>
  isRecord(marker) && marker.format === 1 && marker.engineVersion === version;
