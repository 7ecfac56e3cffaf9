import { skillNameOfPath } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import { firstText, parseToolCall } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";
import type { ToolActivityItem } from "./activity-records.ts";
import { outputText } from "./result-text.ts";

/** A skill of which a file was read. */
export interface SkillReadReference {
  name: string;
  path: string;
  /** The file within the skill. */
  relativePath: string;
  /** Where the skill itself lies, when `path` is a copy. */
  sourcePath?: string;
}

const runWorkflow = /\/sdk\/[^/]+\/\.system-skills\/skills\/system\/run-workflow\/SKILL\.md$/;
const accountSkill = /\/skills\/zundra-account-[0-9a-f]{40}\/(.*)$/i;
const stagedSkill = /\/skills\/zundra-([^/]+)-[0-9a-f]{8,16}\/SKILL\.md$/i;

export function skillReadReference(
  item: ToolActivityItem,
  { rawName, args }: ParsedToolCall = parseToolCall(item),
): SkillReadReference | undefined {
  if (toolKindOf(rawName) !== "read") return undefined;
  const path = firstText([args.AbsolutePath, args.FilePath, args.file_path, args.path, args.Path]);
  if (!path) return undefined;
  return givenReference(item.skillReference, path) ?? referenceByPath(item, path);
}

function givenReference(given: unknown, path: string): SkillReadReference | undefined {
  if (!isRecord(given) || given.readPath !== path) return undefined;
  const { name, relativePath, filePath, sourcePath } = given;
  if (typeof name !== "string" || !name.trim() || typeof relativePath !== "string") {
    return undefined;
  }
  return {
    name,
    path: typeof filePath === "string" ? filePath : path,
    relativePath,
    ...(typeof sourcePath === "string" && { sourcePath }),
  };
}

function referenceByPath(item: ToolActivityItem, path: string): SkillReadReference | undefined {
  const plain = path.replaceAll("\\", "/");
  const file = plain.slice(plain.lastIndexOf("/") + 1) || "SKILL.md";
  const known = skillNameOfPath(plain);
  if (known) return { name: known, path, relativePath: file };
  if (runWorkflow.test(plain)) return { name: "run-workflow", path, relativePath: file };

  const account = accountSkill.exec(plain);
  if (account) {
    return { name: frontMatterName(item) || "skill", path, relativePath: account[1] || "SKILL.md" };
  }
  const name = stagedSkill.exec(plain)?.[1];
  return name ? { name, path, relativePath: file } : undefined;
}

/** The name that a skill gives itself at the top of its text, which may come with line numbers. */
function frontMatterName(item: ToolActivityItem): string {
  const top = outputText(item).slice(0, 4000);
  const [, name = ""] = /(?:^|\n)(?:\d+: ?)?---\s*\n(?:\d+: ?)?name:([^\n]*)/.exec(top) ?? [];
  return name
    .replace(/\s#.*$/, "")
    .trim()
    .replace(/^(["'])(.*)\1$/, "$2");
}
