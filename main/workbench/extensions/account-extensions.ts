import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { accountExtensions } from "@zundra/protocol/records/account-extensions";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type { Extensions } from "./extensions.ts";
import { withoutPowers } from "./skill-front-matter.ts";
import { importedSkills, type SharedSkill } from "./skill-list.ts";

/** What agents get of the user's account while they work for it. */
interface AccountExtensions {
  skills: SharedSkill[];
  /** What the user always wants them to know. */
  rules: string;
}

/** Skills become files in `folder`, without what would act there by itself. */
export function writeAccountExtensions(folder: string, given: unknown): AccountExtensions {
  const enabled = accountExtensions.parse(given).filter((entry) => entry.enabled);
  const skills = new Map<string, SharedSkill>();
  for (const { name, files } of enabled.filter(({ kind }) => kind === "skill")) {
    const path = join(folder, name.replaceAll(/[^\w-]/g, "-"));
    if (skills.has(path)) continue;
    for (const file of files) {
      const place = join(path, file.path);
      const bytes = Buffer.from(file.data, "base64");
      const isSkill = basename(place).toLowerCase() === "skill.md";
      mkdirSync(dirname(place), { recursive: true, mode: 0o700 });
      writeFileSync(place, isSkill ? withoutPowers(bytes.toString()) : bytes, { mode: 0o600 });
    }
    skills.set(path, { path, enabled: true });
  }
  const rules = enabled.filter(({ kind }) => kind === "rule").flatMap(({ files }) => files);
  return {
    skills: [...skills.values()],
    rules: rules.map(({ data }) => Buffer.from(data, "base64").toString()).join("\n\n"),
  };
}

/**
 * Gives a workbench that has no extensions of its own those of the user's account, in place of earlier ones. What the
 * rules say comes back.
 */
export function stageAccountExtensions(
  extensions: Pick<Extensions, "skills" | "sync">,
  root: string,
  given: unknown,
): string {
  const folder = privateRuntimeDirectory(root, [importedSkills]);
  rmSync(folder, { recursive: true });
  const { skills, rules } = writeAccountExtensions(folder, given);
  extensions.skills.write(skills);
  extensions.sync();
  return rules;
}
