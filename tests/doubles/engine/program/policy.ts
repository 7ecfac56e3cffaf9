import { isAbsolute, relative, resolve } from "node:path";
import type { EngineSettings } from "./home.ts";
import type { Arguments } from "./tools.ts";
import type { OfferedTool } from "./tree.ts";

export interface Call {
  name: string;
  args: Arguments;
  tool: OfferedTool;
}

type Verdict = "run" | "ask" | "deny";

const unasked = new Set(["ask_question", "think", "wait", "finish"]);

/** What the engine does by its own rules with a call that the program neither forbids nor allows. */
export function verdictOf(
  call: Call,
  { permissions, toolPermission }: EngineSettings,
  { mode, roots, overrides }: { mode: string; roots: string[]; overrides: string[] },
): Verdict {
  const isCovered = (rules: string[]) => rules.some((rule) => covers(rule, call, roots));
  if (isCovered(permissions.deny)) return "deny";
  if (isCovered(permissions.ask)) return "ask";
  if (isCovered([...permissions.allow, ...overrides])) return "run";
  if (toolPermission === "always-proceed" || unasked.has(call.name)) return "run";
  if (["read", "search"].includes(call.tool.kind)) return "run";
  const isEdit = ["edit", "delete", "move"].includes(call.tool.kind);
  return isEdit && mode === "accept-edits" ? "run" : "ask";
}

/** Deny rules hold even for what the program has approved. */
export const isDenied = (call: Call, { permissions }: EngineSettings, roots: string[]) =>
  permissions.deny.some((rule) => covers(rule, call, roots));

function covers(rule: string, { args, tool }: Call, roots: string[]): boolean {
  const [, action, target = ""] = /^(\w+)\((.+)\)$/s.exec(rule) ?? [];
  if (tool.server) {
    const { name, tool: own } = tool.server;
    return action === "mcp" && ["*", `${name}/*`, `${name}/${own}`].includes(target);
  }
  const [ownAction, parameter] = tool.rule ?? [];
  if (!parameter || action !== ownAction) return false;
  const value = textOf(args[parameter]);
  if (target === "*") return true;
  if (action === "command") return coversCommand(target, value);
  if (action === "read_url") return coversHost(target, value);
  return roots.some((root) => isWithin(resolve(root, target), resolve(roots[0]!, value)));
}

function coversCommand(target: string, command: string): boolean {
  if (target.startsWith("regex:")) return new RegExp(target.slice(6), "u").test(command);
  return command
    .split(/&&|\|\||[;|\n]/)
    .some((piece) => ` ${piece.trim()} `.includes(` ${target.trim()} `));
}

function coversHost(target: string, address: string): boolean {
  const host = URL.canParse(address) ? new URL(address).hostname : "";
  return host === target || host.endsWith(`.${target}`);
}

function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return !way.startsWith("..") && !isAbsolute(way);
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
