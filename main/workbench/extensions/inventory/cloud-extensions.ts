import { lstatSync, realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join, relative, sep } from "node:path";
import {
  type AccountExtension,
  accountExtensions,
} from "@zundra/protocol/records/account-extensions";
import type { Customization } from "@zundra/protocol/records/extensions";
import { credentialPath } from "@zundra/protocol/secrets";
import { readCheckedFile } from "@zundra/system/read-file";
import { sha256 } from "@zundra/system/sha256";
import { nextStep } from "@zundra/system/steps";
import { isInside } from "../../../files/inside.ts";
import { curatedFolders } from "../curated-installation.ts";
import type { McpServerRecord } from "../server-registry.ts";
import { parseSkillFrontmatter, type SharedSkill, skillFolder } from "../skill-list.ts";

/** What a device brings into the account's cloud workspace. */
export interface CloudExtensionSnapshot {
  entries: AccountExtension[];
  /** The cloud reaches no others. */
  remoteMcp: Pick<McpServerRecord, "name" | "url" | "enabled" | "headers">[];
  /** By entry id: where the skill lies here. */
  paths: Record<string, string>;
}

interface CloudSources {
  root: string;
  skills: readonly SharedSkill[];
  customizations: readonly Customization[];
  servers: readonly McpServerRecord[];
}

/** Every workspace has these. */
const everywhere = [curatedFolders.runtime, curatedFolders.builtin];

/** The user's own skills, rules and remote servers. One that can't be read ends it: half of them would replace all. */
export async function cloudExtensionSnapshot(
  sources: CloudSources,
): Promise<CloudExtensionSnapshot> {
  const root = realpathSync(sources.root);
  const entries: AccountExtension[] = [];
  const paths: Record<string, string> = {};
  for (const { path, enabled } of sources.skills) {
    const given = skillFolder(path);
    if (lstatSync(given).isSymbolicLink()) {
      throw new Error("A synchronized skill directory was redirected.");
    }
    const folder = realpathSync(given);
    const place = relative(root, folder);
    if (!isInside(root, folder) || everywhere.includes(place.split(sep)[0] ?? "")) continue;
    const id = `skill-${sha256(place).slice(0, 32)}`;
    const name = parseSkillFrontmatter(folder).name ?? basename(folder);
    paths[id] = path;
    entries.push(await readAccountSkill(folder, { id, name, enabled: enabled !== false }));
  }
  const rules = sources.customizations.filter(({ kind }) => kind === "rules");
  for (const { name, content } of rules) {
    const data = Buffer.from(content).toString("base64");
    const files = [{ path: "rule.md", data }];
    entries.push({ id: `rule-${name}`, kind: "rule", name, enabled: true, files });
  }
  return {
    entries: accountExtensions.parse(entries),
    remoteMcp: sources.servers
      .filter(({ url }) => url?.startsWith("https://"))
      .map(({ name, url, enabled, headers }) => ({
        name,
        url,
        enabled: enabled !== false,
        ...(headers && { headers }),
      })),
    paths,
  };
}

const leftOut = new Set([".git", "node_modules"]);
const mostBytes = 8 * 1024 * 1024;

async function readAccountSkill(
  folder: string,
  words: Pick<AccountExtension, "id" | "name" | "enabled">,
): Promise<AccountExtension> {
  const files: AccountExtension["files"] = [];
  let space = mostBytes;
  const readAll = async (place: string): Promise<void> => {
    for (const entry of await readdir(join(folder, place), { withFileTypes: true })) {
      await nextStep();
      const inner = place ? `${place}/${entry.name}` : entry.name;
      if (leftOut.has(entry.name) || credentialPath(inner)) continue;
      if (entry.isDirectory()) {
        await readAll(inner);
        continue;
      }
      // Links and whatever else is no file are refused here.
      const { bytes } = readCheckedFile(join(folder, inner), { maximumBytes: space });
      space -= bytes.length;
      files.push({ path: inner, data: bytes.toString("base64") });
    }
  };
  await readAll("");
  return { ...words, kind: "skill", files };
}
