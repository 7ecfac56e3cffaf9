import { existsSync, lstatSync, mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "@zundra/system/replace-file";
import { claudeSkillsDirectory, syncClaudeSkills } from "../extensions/private-skills.ts";
import type { SharedSkill } from "../extensions/skill-list.ts";

const manifest = JSON.stringify({ name: "zundra", version: "1.0.0", description: "Your skills" });

/**
 * Brings the user's skills into the tool's home. The tool looks for none there, but takes them as a plugin: gives
 * its folder, if there are any.
 */
export function skillPlugin(root: string, skills: readonly SharedSkill[]): string | undefined {
  try {
    syncClaudeSkills(root, skills);
  } catch (error) {
    // One bad skill ends no chat: the tool has the copies of before.
    console.error(error);
  }
  if (!skills.some(({ enabled }) => enabled !== false)) return undefined;
  const plugin = join(root, "plugin");
  const description = join(plugin, ".claude-plugin");
  mkdirSync(description, { recursive: true, mode: 0o700 });
  const manifestPath = join(description, "plugin.json");
  if (!existsSync(manifestPath)) replaceFile(manifestPath, manifest);
  const link = join(plugin, "skills");
  if (!lstatSync(link, { throwIfNoEntry: false })) {
    symlinkSync(claudeSkillsDirectory(root), link, "junction");
  }
  return plugin;
}
