import { randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Customization } from "@zundra/protocol/records/extensions";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import {
  changePrivateJson,
  engineFolders,
  privateJson,
  writePrivateJson,
} from "../../engine/home/private-files.ts";

/** Below the engine's settings: what we wrote there last. */
const journals = "zundra-customizations";

const journalProblems = {
  redirected: "The customization journal was redirected.",
  invalid: "The customization journal is invalid.",
};
const hookProblems = {
  redirected: "The runtime hook configuration was redirected.",
  invalid: "The runtime hooks file is invalid.",
};

/**
 * Writes the user's agents, rules and hooks to where the engine finds them. There are others' files, too. Where the
 * engine or an agent has changed ours, that is kept beside the journals, and the user's holds.
 */
export async function writeToHome(home: string, entries: readonly Customization[]): Promise<void> {
  const config = join(home, engineFolders.config);
  ownFolder(join(config, journals), "The runtime customization snapshot was redirected.");
  await writeTexts(config, entries);
  await writeHooks(config, entries.find(({ kind }) => kind === "hooks")?.content);
}

function ownFolder(path: string, redirected: string): void {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) mkdirSync(path, { recursive: true, mode: 0o700 });
  else if (!status.isDirectory()) throw new Error(redirected);
}

async function writeTexts(config: string, entries: readonly Customization[]): Promise<void> {
  const journal = join(config, journals, ".files.json");
  const before = privateJson(journal, journalProblems) ?? {};
  for (const kind of ["agents", "rules"]) {
    ownFolder(join(config, kind), "The runtime customization folder was redirected.");
  }
  const texts = new Map(
    entries
      .filter(({ kind }) => kind !== "hooks")
      .map(({ kind, name, content }) => [`${kind}/zundra-${name}.md`, content]),
  );
  const takeAway = (place: string) => {
    const path = join(config, place);
    const hash = hashAt(path);
    if (hash === undefined) return;
    if (hash === before[place]) rmSync(path);
    else renameSync(path, join(config, journals, `${basename(place)}-${randomUUID()}`));
  };
  for (const [place, content] of texts) {
    const path = join(config, place);
    if (hashAt(path) === sha256(content)) continue;
    takeAway(place);
    replaceFile(path, content);
  }
  for (const kind of ["agents", "rules"]) {
    const ours = readdirSync(join(config, kind)).filter((name) => /^zundra-[\w-]+\.md$/.test(name));
    const places = ours.map((name) => `${kind}/${name}`);
    for (const place of places.filter((name) => !texts.has(name))) takeAway(place);
  }
  await writePrivateJson(
    journal,
    Object.fromEntries([...texts].map(([place, content]) => [place, sha256(content)])),
  );
}

/** Nothing without a file. What is no plain file of one name is nobody's we know. */
function hashAt(path: string): string | undefined {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return undefined;
  return status.isFile() && status.nlink === 1 ? sha256(readFileSync(path, "utf8")) : "";
}

async function writeHooks(config: string, content = "{}"): Promise<void> {
  const journal = join(config, journals, ".hooks.json");
  const before = privateJson(journal, hookProblems) ?? {};
  const own = JSON.parse(content) as Record<string, unknown>;
  /** Hooks with names of the user's that somebody else has written there. */
  let changed: Record<string, unknown> = {};
  const merge = (hooks: Record<string, unknown>) => {
    const others = Object.entries(hooks).filter(
      ([name, hook]) =>
        !isDeepStrictEqual(hook, before[name]) && !isDeepStrictEqual(hook, own[name]),
    );
    changed = Object.fromEntries(others.filter(([name]) => Object.hasOwn(own, name)));
    const merged = { ...Object.fromEntries(others), ...own };
    return Object.keys({ ...hooks, ...merged }).length > 0 ? merged : undefined;
  };
  await changePrivateJson(join(config, "hooks.json"), merge, hookProblems);
  if (Object.keys(changed).length > 0) {
    await writePrivateJson(join(config, journals, `hooks.json-${randomUUID()}`), changed);
  }
  await writePrivateJson(journal, own);
}
