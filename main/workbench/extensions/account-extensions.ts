import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { accountExtensions } from "@zundra/protocol/records/account-extensions";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type { Extensions } from "./extensions.ts";
import { importedSkills, type SharedSkill } from "./skill-list.ts";

/**
 * Gives a workbench that has no extensions of its own those of the user's account, in place of earlier ones. Skills
 * become files, and what the rules say comes back.
 */
export function stageAccountExtensions(
  extensions: Pick<Extensions, "skills" | "sync">,
  root: string,
  given: unknown,
): string {
  const enabled = accountExtensions.parse(given).filter((entry) => entry.enabled);
  const folder = privateRuntimeDirectory(root, [importedSkills]);
  rmSync(folder, { recursive: true });
  const skills = new Map<string, SharedSkill>();
  for (const { name, files } of enabled.filter(({ kind }) => kind === "skill")) {
    const path = join(folder, name.replaceAll(/[^\w-]/g, "-"));
    if (skills.has(path)) continue;
    for (const file of files) {
      const place = join(path, file.path);
      mkdirSync(dirname(place), { recursive: true, mode: 0o700 });
      writeFileSync(place, Buffer.from(file.data, "base64"), { mode: 0o600 });
    }
    skills.set(path, { path, enabled: true });
  }
  extensions.skills.write([...skills.values()]);
  extensions.sync();
  const rules = enabled.filter(({ kind }) => kind === "rule").flatMap(({ files }) => files);
  return rules.map(({ data }) => Buffer.from(data, "base64").toString()).join("\n\n");
}
