import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, isAbsolute, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@zundra/protocol/values";
import { sha256 } from "@zundra/system/sha256";
import {
  changePrivateJson,
  engineFolders,
  engineServersFile,
  privateJson,
} from "../engine/home/private-files.ts";
import type { SkillSources } from "../engine/home/records.ts";
import { type SharedSkill, skillFolder } from "./skill-list.ts";
import { copySkillTree, fingerprint, isWholeCopy } from "./skill-trees.ts";

/** What the program has put into a home: skills by their folder there. */
interface Journal {
  version: 1;
  /** Tool servers that an earlier version wrote there. Now they reach the engine with each session alone. */
  mcp: Record<string, unknown>;
  skills: Record<string, { source: string; hash: string }>;
}

const journalFile = ".zundra-extensions.json";
interface SyncedExtensions {
  skills: readonly SharedSkill[];
  onBroken?: (name: string) => void;
}

/** Copies on their way in or out. What a killed program has left here is nobody's. */
const stagingFolder = ".zundra-skills";
/** Copies in which somebody has worked, once they must go. */
const savedFolder = "saved-skills";

const problems = {
  redirected: "Zundra's extension journal was redirected; its files were preserved.",
  invalid: "Zundra's private extension configuration is invalid; it was preserved.",
};

/**
 * Brings the copies of the user's skills in an engine's home up to date. An agent may leave files in a copy: they
 * stay there as long as the skill is the same. A copy in which it has changed the skill itself is kept aside.
 * `onBroken` hears the name of each skill that can't be copied.
 */
export async function syncZundraExtensions(
  home: string,
  { skills, onBroken = () => {} }: SyncedExtensions,
): Promise<{ path: string; enabled: true }[]> {
  const folder = join(home, engineFolders.skills);
  const journal = readJournal(home);
  const wanted = await wantedCopies(skills, onBroken);
  const outdated = await outdatedCopies(folder, journal, wanted);
  await removeEarlierServers(home, journal.mcp);

  const staging = join(home, stagingFolder);
  await rm(staging, { recursive: true, force: true });
  for (const { name, isChanged } of outdated) {
    const place = isChanged ? join(home, savedFolder) : staging;
    mkdirSync(place, { recursive: true, mode: 0o700 });
    renameSync(join(folder, name), join(place, isChanged ? `${name}-${randomUUID()}` : name));
  }
  // Before the copies, so that those of a killed program are known as our own.
  await changePrivateJson(
    join(home, journalFile),
    () => ({ ...journal, mcp: {}, skills: wanted }),
    problems,
  );
  const missing = Object.entries(wanted).filter(([name]) => !isThere(join(folder, name)));
  if (missing.length > 0) mkdirSync(staging, { recursive: true, mode: 0o700 });
  for (const [name, { source, hash }] of missing) {
    const copy = join(staging, `${name}.new`);
    try {
      await copySkillTree(source, copy, hash);
      renameSync(copy, join(folder, name));
    } catch {
      // Somebody works on it. The next turn tries again.
      onBroken(basename(source));
    }
  }
  await rm(staging, { recursive: true, force: true });
  return Object.keys(wanted)
    .map((name) => join(folder, name))
    .filter(isThere)
    .map((path) => ({ path, enabled: true }));
}

/** Where the skills in a home come from. */
export const zundraSkillSources = (home: string): SkillSources => readJournal(home).skills;

const isThere = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

function readJournal(home: string): Journal {
  const {
    version = 1,
    mcp = {},
    skills = {},
  } = privateJson(join(home, journalFile), problems) ?? {};
  if (version !== 1) {
    throw new Error("Unknown Zundra extension journal; private files were preserved.");
  }
  if (!isRecord(mcp) || !isRecord(skills)) throw new Error(problems.invalid);
  return { version, mcp, skills: skills as Journal["skills"] };
}

/** With the secrets that they hold. An entry that was changed since is somebody else's. */
async function removeEarlierServers(home: string, written: Journal["mcp"]): Promise<void> {
  if (Object.keys(written).length === 0) return;
  const withoutThem = ({ mcpServers, ...others }: Record<string, unknown>) => {
    if (!isRecord(mcpServers)) return undefined;
    const left = Object.entries(mcpServers).filter(
      ([name, server]) => !isDeepStrictEqual(server, written[name]),
    );
    return { ...others, mcpServers: Object.fromEntries(left) };
  };
  await changePrivateJson(join(home, engineServersFile), withoutThem, problems);
}

/** The folders of copies. */
export const copyName = /^zundra-[\w-]+-[\da-f]{12}$/;

/** Tells skills with the same name apart, and stays the same when a skill is edited. */
const copyNameOf = (source: string) =>
  `zundra-${basename(source).replace(/[^\w-]/g, "-")}-${sha256(source).slice(0, 12)}`;

async function wantedCopies(
  skills: readonly SharedSkill[],
  onBroken: (name: string) => void,
): Promise<Journal["skills"]> {
  const wanted: Journal["skills"] = {};
  for (const { path, enabled } of skills) {
    if (enabled === false) continue;
    try {
      const source = checkedSource(path);
      wanted[copyNameOf(source)] = { source, hash: await fingerprint(source) };
    } catch {
      onBroken(basename(skillFolder(path)));
    }
  }
  return wanted;
}

function checkedSource(path: string): string {
  if (!isAbsolute(path)) throw new Error("Shared Zundra skills need an absolute bundle path.");
  const source = realpathSync.native(skillFolder(path));
  if (existsSync(join(source, "SKILL.md"))) return source;
  throw new Error("A shared Zundra skill is missing its SKILL.md bundle.");
}

/** Copies that must go, and whether they hold anything but what was copied. A damaged journal knows of none. */
async function outdatedCopies(
  folder: string,
  { skills }: Journal,
  wanted: Journal["skills"],
): Promise<{ name: string; isChanged: boolean }[]> {
  const outdated: { name: string; isChanged: boolean }[] = [];
  for (const name of readdirSync(folder).filter((entry) => copyName.test(entry))) {
    const path = join(folder, name);
    const next = wanted[name];
    const hash = (skills[name] ?? next)?.hash;
    const isChanged = typeof hash !== "string" || !(await isAsCopied(path, hash));
    const isCurrent =
      next !== undefined &&
      next.hash === hash &&
      (!isChanged || (name in skills && (await isWholeCopy(path, next.source, hash))));
    if (!isCurrent) outdated.push({ name, isChanged });
  }
  return outdated;
}

/** A link in the place of a copy is no copy. */
const isSkillFolder = (path: string) =>
  lstatSync(path).isDirectory() && existsSync(join(path, "SKILL.md"));

async function isAsCopied(path: string, hash: string): Promise<boolean> {
  if (!isSkillFolder(path)) return false;
  const root = realpathSync.native(path);
  try {
    return (await fingerprint(root)) === hash || (await fingerprint(root, true)) === hash;
  } catch {
    // Nothing that was copied has links that lead away, as those of a Python environment do.
    return false;
  }
}
