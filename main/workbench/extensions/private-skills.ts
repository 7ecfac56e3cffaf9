import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
} from "node:fs";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { atomicJson, replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { isInside } from "../../files/inside.ts";
import { withoutPowers } from "./skill-front-matter.ts";
import { type SharedSkill, skillFolder, skillName } from "./skill-list.ts";

/** Where an agent's home has its skills, below the home. */
interface Layout {
  skills: string;
  journal: string;
  /** Copies that the user has changed, once their skill is gone. */
  saved: string;
  /** The user may put skills there, too, and share them with other agents. */
  hasOwnSkills: boolean;
}

const claudeLayout: Layout = {
  skills: "config/skills",
  journal: "config/zundra-skills.json",
  saved: "config/saved-skills",
  hasOwnSkills: false,
};
const codexLayout: Layout = {
  skills: "skills",
  journal: "zundra-shared-skills.json",
  saved: "saved-shared-skills",
  hasOwnSkills: true,
};

/** A copy that the program made, and of what. */
interface Copy {
  path: string;
  hash: string;
}
type Copies = ReadonlyMap<string, Copy>;

const leftOut = new Set([".git", "node_modules", ".env"]);

export const claudeSkillsDirectory = (home: string) => join(home, claudeLayout.skills);

/**
 * Brings the copies of the user's skills in an agent's home up to date. Only what the program has copied is ever
 * replaced. An agent may leave files in a copy; one in which the skill itself was changed is kept aside. A failure
 * leaves everything as it was.
 */
export const syncClaudeSkills = (home: string, skills: readonly SharedSkill[]) =>
  syncSkills(home, skills, claudeLayout);
export const syncCodexSkills = (home: string, skills: readonly SharedSkill[]) =>
  syncSkills(home, skills, codexLayout);

function syncSkills(home: string, skills: readonly SharedSkill[], layout: Layout): void {
  const folder = join(home, layout.skills);
  const journal = join(home, layout.journal);
  if ([folder, journal].some((path) => statusOf(path)?.isSymbolicLink())) {
    throw new Error("Redirected skill data was preserved.");
  }
  const shared = skills
    .filter(({ enabled }) => enabled !== false)
    .map(({ path }) => skillFolder(path));
  const isOwn = (path: string) => layout.hasOwnSkills && dirname(resolve(path)) === resolve(folder);
  const own = new Set(shared.filter(isOwn).map(skillName));
  const before = readJournal(journal) ?? unknownCopies(folder);
  const all = wantedCopies(shared.filter((path) => !own.has(skillName(path))));
  const wanted = new Map(
    [...all].filter(([name, { hash }]) => {
      return before.has(name) || !isForeign(join(folder, name), hash);
    }),
  );

  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (const [name, copy] of before) {
    const next = wanted.get(name);
    const isCurrent =
      next?.path === copy.path &&
      next.hash === copy.hash &&
      isWholeCopy(join(folder, name), realpathSync(copy.path), copy.hash);
    if (!isCurrent && !own.has(name)) retire(join(folder, name), copy, join(home, layout.saved));
  }
  for (const [name, { path }] of wanted) {
    if (!statusOf(join(folder, name)))
      install(realpathSync(path), join(folder, name), `${journal}.copy`);
  }
  if (!isSame(before, wanted)) {
    atomicJson(journal, { version: 1, entries: Object.fromEntries(wanted) });
  }
}

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false });
const isSame = (a: Copies, b: Copies) => JSON.stringify([...a]) === JSON.stringify([...b]);

/** Of a damaged journal: nobody knows any more who has made them, so all are kept aside, and copied anew. */
function unknownCopies(folder: string): Copies {
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => copyName.test(name)) : [];
  return new Map(names.map((name) => [name, { path: "", hash: "" }]));
}

const copyName = /^[\w-]+$/;

/** Nothing for a damaged one. */
function readJournal(path: string): Copies | undefined {
  if (!existsSync(path)) return new Map();
  const unsupported = "Unsupported private skill ownership format; skills were preserved.";
  const journal = parsed(readFileSync(path, "utf8"));
  if (journal === undefined) return undefined;
  if (!isRecord(journal) || journal.version !== 1 || !isRecord(journal.entries)) {
    throw new Error(unsupported);
  }
  return new Map(
    Object.entries(journal.entries).map(([name, entry]) => [name, checkedCopy(name, entry)]),
  );
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function checkedCopy(name: string, entry: unknown): Copy {
  const { path, hash } = isRecord(entry) ? entry : {};
  const isValid =
    copyName.test(name) &&
    typeof path === "string" &&
    isAbsolute(path) &&
    typeof hash === "string" &&
    /^[0-9a-f]{64}$/.test(hash);
  if (!isValid) throw new Error("Invalid private skill ownership entry; skills were preserved.");
  return { path, hash };
}

function wantedCopies(paths: readonly string[]): Copies {
  const wanted = new Map<string, Copy>();
  for (const path of paths) {
    if (!isAbsolute(path) || !existsSync(join(path, "SKILL.md"))) {
      throw new Error("An imported private skill is missing SKILL.md.");
    }
    const name = skillName(path);
    if (name === "" || wanted.has(name)) {
      throw new Error("Imported private skill names must be unique.");
    }
    wanted.set(name, { path, hash: skillHash(realpathSync(path)) });
  }
  return wanted;
}

/**
 * Agents put skills there, too, which stay in the place of the user's of that name. A copy that was made just before
 * the program was killed is the same as its skill.
 */
const isForeign = (path: string, hash: string) =>
  statusOf(path) !== undefined && skillHash(path) !== hash;

/** Whether a copy still has all of its skill as it is there. */
function isWholeCopy(path: string, source: string, hash: string): boolean {
  if (!statusOf(path) || skillHash(path) === hash) return true;
  return [...entriesOf(source, "")].every(({ name, status }) => {
    const [own, original] = [join(path, name), join(source, name)];
    const found = statusOf(own);
    if (status.isSymbolicLink()) {
      return found?.isSymbolicLink() && readlinkSync(own) === readlinkSync(original);
    }
    if (!status.isFile()) return found?.isDirectory();
    const isAsLong = found?.isFile() && found.size === status.size;
    return isAsLong && readFileSync(own).equals(readFileSync(original));
  });
}

function retire(path: string, { hash }: Copy, saved: string): void {
  if (!statusOf(path)) return;
  if (skillHash(path) === hash) {
    rmSync(path, { recursive: true });
    return;
  }
  mkdirSync(saved, { recursive: true, mode: 0o700 });
  renameSync(path, join(saved, `${basename(path)}-${crypto.randomUUID()}`));
}

/** Whole or not at all: half a copy would be taken for the user's own. */
function install(source: string, target: string, staging: string): void {
  rmSync(staging, { recursive: true, force: true });
  cpSync(source, staging, {
    recursive: true,
    verbatimSymlinks: true,
    filter: (path) => path === source || !leftOut.has(basename(path)),
  });
  renameSync(staging, target);
}

/**
 * Copies a skill that somebody gave the user: whole or not at all, nothing that would act by itself, and
 * nothing from outside of `around`, which is its own folder or one that it came with.
 */
export function copySkill(source: string, target: string, around = source): void {
  const root = realpathSync(source);
  const border = realpathSync(around);
  for (const { name, status } of entriesOf(root, "")) {
    if (!status.isSymbolicLink()) continue;
    const path = join(root, name);
    if (!existsSync(path) || !isInside(border, realpathSync(path)) || leadsOn(realpathSync(path))) {
      throw new Error("This skill has links that lead out of its folder.");
    }
  }
  const staging = `${target}.copy`;
  rmSync(staging, { recursive: true, force: true });
  try {
    cpSync(root, staging, {
      recursive: true,
      dereference: true,
      filter: (path) => path === root || !leftOut.has(basename(path)),
    });
    for (const { name, status } of entriesOf(staging, "")) {
      if (status.isFile() && /^skill\.md$/i.test(basename(name))) disarm(join(staging, name));
    }
    renameSync(staging, target);
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
}

/** Through links of its own, a folder may lead anywhere, and back to itself. */
const leadsOn = (path: string) =>
  [...entriesOf(path, "")].some(({ status }) => status.isSymbolicLink());

function disarm(path: string): void {
  const text = readFileSync(path, "utf8");
  const harmless = withoutPowers(text);
  if (harmless !== text) replaceFile(path, harmless);
}

/** Digests by folder, with the state of its files for which they hold. */
const knownHashes = new Map<string, { state: string; hash: string }>();

/** Tells whether two skills are the same, file by file. No link is followed. */
export function skillHash(folder: string): string {
  const entries = [...entriesOf(folder, "")];
  const state = sha256(
    entries
      .map(({ name, status }) =>
        [name, status.mode, status.ino, status.size, status.mtimeMs, status.ctimeMs].join(":"),
      )
      .join("\n"),
  );
  const known = knownHashes.get(folder);
  if (known?.state === state) return known.hash;
  const digest = createHash("sha256");
  for (const { name, status } of entries) {
    const path = join(folder, name);
    digest.update(`${name}\0`);
    if (status.isSymbolicLink()) digest.update(`link${readlinkSync(path)}`);
    else if (status.isDirectory()) digest.update("directory");
    else if (status.isFile()) digest.update("file").update(readFileSync(path));
  }
  const hash = digest.digest("hex");
  knownHashes.set(folder, { state, hash });
  return hash;
}

/** The folder itself and all that is in it, each folder before its contents. */
function* entriesOf(
  folder: string,
  name: string,
): Generator<{ name: string; status: Stats }, void> {
  const status = lstatSync(join(folder, name));
  yield { name, status };
  if (!status.isDirectory()) return;
  for (const entry of readdirSync(join(folder, name)).toSorted()) {
    if (!leftOut.has(entry)) yield* entriesOf(folder, `${name}/${entry}`);
  }
}
