import { resolve } from "node:path";
import { t } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { bringsGitPrograms } from "../git/git-programs.ts";
import { readsElsewhereUnseen } from "../permissions/hidden-reads.ts";
import { readShellCommands } from "../permissions/shell-words.ts";
import { type ClaudeReply, resourceTool } from "./questions.ts";

/** The tools whose calls are looked at before the tool decides about them. */
export const guardedTools = `Bash|PowerShell|${resourceTool}`;

/** For the agent. */
const refusal =
  "Git would start programs that this folder's own settings name, which is disabled in read-only mode. Read the files themselves instead.";

/**
 * The tool lets its agent look around with commands unasked. Where a folder brings programs that git would then start,
 * the user is asked first, and a turn that may change nothing does without. The user is also asked where the tool
 * overlooks that a command reads outside of the `folders`, or uses a tool server. `call` is what the tool tells of one.
 */
export async function guardCall(
  call: unknown,
  mayOnlyLook: boolean,
  folders: readonly string[],
): Promise<ClaudeReply> {
  const { cwd, tool_name: tool, tool_input: input } = isRecord(call) ? call : {};
  if (tool === resourceTool) return decision("ask");
  const command = isRecord(input) ? String(input.command) : "";
  if (await mayStartPrograms(command, String(cwd)).catch(() => true)) {
    return mayOnlyLook
      ? decision("deny", refusal)
      : decision("ask", t("local.permission.gitPrograms"));
  }
  const isHidden = await readsElsewhereUnseen(command, String(cwd), folders).catch(() => true);
  return isHidden ? decision("ask") : { response: {} };
}

const decision = (permissionDecision: "ask" | "deny", reason?: string): ClaudeReply => ({
  response: {
    hookSpecificOutput: {
      hookEventName: "PreToolUse",
      permissionDecision,
      ...(reason && { permissionDecisionReason: reason }),
    },
  },
});

async function mayStartPrograms(command: string, cwd: string): Promise<boolean> {
  const text = command.replace(/["'\\]/g, "");
  if (!/\bgit\b/i.test(text)) return false;
  const folders = /\b(?:cd|pushd)\b/.test(text) ? foldersOf(command, cwd) : [cwd];
  const connects = text.includes("ls-remote");
  for (const folder of folders ?? []) if (await bringsGitPrograms(folder, connects)) return true;
  return !folders;
}

/** Where a command may work that changes its folder; nothing when only a shell could tell. */
function foldersOf(command: string, cwd: string): string[] | undefined {
  const changes = readShellCommands(command)?.filter(([program]) => program?.text === "cd");
  const [, target] = changes?.[0] ?? [];
  const isPlain = changes?.length === 1 && target && !/^[-~]|[$*?[{]/.test(target.text);
  return isPlain ? [cwd, resolve(cwd, target.text)] : undefined;
}
