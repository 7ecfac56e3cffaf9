import { lstatSync, realpathSync } from "node:fs";
import { mkdir, readdir, realpath, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { secureRuntimeDirectory } from "@zundra/system/private-folders";
import { readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import { replaceFileInSteps } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { realPathOf } from "../../../files/real-path.ts";
import type { HomePlace } from "./records.ts";

/** The engine's own folders in its home. */
export const engineFolders = {
  config: ".gemini/config",
  state: ".gemini/antigravity-cli",
  /** Has a folder for each conversation. */
  results: ".gemini/antigravity-cli/brain",
  /** Where the engine keeps its skills, unless it has moved them to the other place and left a link. */
  skills: ".gemini/antigravity-cli/skills",
  movedSkills: ".gemini/config/skills",
  /** Its databases, one a conversation. */
  conversations: ".gemini/antigravity-cli/conversations",
  /** What it brings itself. */
  builtInSkills: ".gemini/antigravity-cli/builtin/skills",
} as const;

/** The engine's own list of tool servers. */
export const engineServersFile = join(engineFolders.config, "mcp_config.json");

/** Both become names of folders. */
const chatName = /^[\w-]{1,128}$/;
const versionName = /^\d+\.\d+\.\d+$/;

/** Where that home lies, whether or not it was made. */
export function privateHomePath(root: string, place: HomePlace): string {
  return join(root, ...foldersTo(place));
}

function foldersTo({ version, chatId, cwd, googleAccountId }: HomePlace): string[] {
  const account = googleAccountId ? `\0google:${googleAccountId}` : "";
  return ["acp", version, chatId, sha256(cwd + account)];
}

/**
 * The home in which the engine works for a chat, with all folders that it needs. Conversations never change
 * between versions, working folders and accounts, so each of them leads to a home of its own.
 */
export async function privateHome(root: string, place: HomePlace): Promise<string> {
  const { version, chatId } = place;
  if (!chatName.test(chatId) || !versionName.test(version)) {
    throw new Error("Invalid Zundra conversation identity.");
  }
  const above = foldersTo(place);
  const home = join(root, ...above);
  const { state, config, skills, movedSkills } = engineFolders;
  const folders = [
    root,
    ...above.map((_, index) => join(root, ...above.slice(0, index + 1))),
    ...["tmp", dirname(state), state, config, movedSkills].map((name) => join(home, name)),
  ];
  for (const folder of folders) await ownedDir(folder);

  const ownSkills = join(home, skills);
  if (!statusOf(ownSkills)?.isSymbolicLink()) await ownedDir(ownSkills);
  else if (realPathOf(ownSkills) !== realPathOf(join(home, movedSkills))) {
    throw new Error("Zundra's private skills folder was redirected.");
  }
  return realpath(home);
}

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false });

async function ownedDir(path: string): Promise<void> {
  if (!statusOf(path)) {
    await mkdir(path, { recursive: true, mode: 0o700 });
    secureRuntimeDirectory(path);
  }
  if (!statusOf(path)?.isDirectory()) {
    throw new Error("Zundra's private agent folder was redirected. Its files were preserved.");
  }
}

const largestJson = 2_000_000;

/** What the user reads of a file that can't be used. */
interface JsonProblems {
  redirected: string;
  invalid: string;
}

const usualProblems: JsonProblems = {
  redirected: "Zundra's private agent configuration was redirected or is too large.",
  invalid: "Zundra's private agent configuration is invalid.",
};

/** What a file of the home says; nothing when it is missing. */
export function privateJson(
  path: string,
  problems = usualProblems,
): Record<string, unknown> | undefined {
  const text = privateText(path, problems);
  return text === undefined ? undefined : parsePrivateJson(text, problems);
}

function privateText(path: string, { redirected }: JsonProblems): string | undefined {
  try {
    return readCheckedFile(path, { maximumBytes: largestJson, singleLink: true }).bytes.toString();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    if (!(error instanceof UnsafeFileError)) throw error;
    throw new Error(redirected, { cause: error });
  }
}

/** The file is the program's own, but what stands in it can't be read. */
export class DamagedJsonError extends Error {
  override name = "DamagedJsonError";
}

function parsePrivateJson(text: string, { invalid }: JsonProblems): Record<string, unknown> {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (cause) {
    throw new DamagedJsonError(invalid, { cause });
  }
  if (!isRecord(value)) throw new DamagedJsonError(invalid);
  return value;
}

const written = (value: object) => JSON.stringify(value, null, 2);

/** Replaces a file of the home in one step. */
export async function writePrivateJson(path: string, value: object): Promise<void> {
  await replaceFileInSteps(path, [written(value)]);
}

const mostAttempts = 5;

/**
 * Changes a file of the home that others write, too: the user, or the engine. Their changes are never lost, also
 * when they come at this moment, and where `change` gives nothing the file stays as it is.
 */
export async function changePrivateJson(
  path: string,
  change: (value: Record<string, unknown>) => object | undefined,
  problems = usualProblems,
): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    const before = privateText(path, problems);
    const after = change(before === undefined ? {} : parsePrivateJson(before, problems));
    if (!after || written(after) === before) return;
    try {
      const beforeReplace = () => {
        if (privateText(path, problems) !== before) throw new ChangedMeanwhile();
      };
      await replaceFileInSteps(path, [written(after)], { beforeReplace });
      return;
    } catch (error) {
      if (!(error instanceof ChangedMeanwhile) || attempt === mostAttempts) throw error;
    }
  }
}

class ChangedMeanwhile extends Error {
  override name = "ChangedMeanwhile";

  constructor() {
    super("Zundra's private agent configuration keeps changing. Try again.");
  }
}

/**
 * The real path of what is there, with the missing rest behind it. Fails when that can't be told: a link whose
 * target is missing still leads whoever writes through it somewhere else.
 */
export function inspectFilePath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    const parent = dirname(path);
    const { code } = error as NodeJS.ErrnoException;
    const isMissing = code === "ENOENT" || code === "ENOTDIR";
    if (!isMissing || parent === path || lstatSync(path, { throwIfNoEntry: false })) {
      throw new Error("Zundra could not resolve the requested path.", { cause: error });
    }
    return join(inspectFilePath(parent), basename(path));
  }
}

/** Removes all homes in which the engine has worked for the chats that are meant. */
export async function forgetHomes(
  root: string,
  isMeant: (chatId: string) => boolean,
): Promise<void> {
  const versions = join(root, "acp");
  for (const version of await readdir(versions).catch(() => [])) {
    if (!versionName.test(version)) continue;
    const folder = join(versions, version);
    for (const chatId of (await readdir(folder)).filter(isMeant)) {
      await rm(join(folder, chatId), { recursive: true, force: true });
    }
  }
}
