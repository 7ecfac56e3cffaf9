import { isAbsolute, resolve } from "node:path";
import type { PermissionRules } from "@zundra/protocol/records/extensions";
import { isWithin } from "../../files/inside.ts";
import { expressionOf, isExpression } from "./command-expression.ts";
import { commandSearch } from "./command-search.ts";
import { readShellCommands } from "./shell-words.ts";

/** One call of a tool, as far as the user's rules can speak of it. */
export interface PermissionOperation {
  kind: "read" | "edit" | "execute";
  /** Absolute. */
  paths: readonly string[];
  /** The chat's workspaces, from which the relative folders of rules are counted. */
  roots: readonly string[];
  command?: string | undefined;
  urls?: readonly string[] | undefined;
  /** The tool server, for a tool of one. */
  server?: string | undefined;
  tool: string;
}

/** Resolves the links in a path, whose last parts may be missing. May fail. */
export type CanonicalPath = (path: string) => string;

interface Rule {
  action: string;
  target: string;
}

const rulePattern =
  /^(read_file|write_file|read_url|execute_url|command|unsandboxed|mcp)\((.+)\)$/s;

function parseRule(text: string): Rule | undefined {
  const [, action, target] = rulePattern.exec(text) ?? [];
  return action && target ? { action, target } : undefined;
}

const listNames = ["allow", "ask", "deny"] as const;
const largestList = 200;
const longestRule = 2000;

/** The lists to keep: trimmed, each rule once. Fails with a text for the user. */
export function validateZundraPermissions(value: unknown): PermissionRules {
  if (typeof value !== "object" || value === null || Array.isArray(value)) {
    throw new Error("Permissions must contain allow, ask and deny lists.");
  }
  if (Object.keys(value).some((name) => !listNames.some((known) => known === name))) {
    throw new Error("Unknown permission list.");
  }
  const lists = value as Partial<Record<keyof PermissionRules, unknown>>;
  const [allow, ask, deny] = listNames.map((name) => validateList(lists[name] ?? []));
  return { allow: allow!, ask: ask!, deny: deny! };
}

function validateList(list: unknown): string[] {
  if (!Array.isArray(list) || list.length > largestList) {
    throw new Error(`Use at most ${largestList} rules in each permission list.`);
  }
  return [...new Set(list.map(validateRule))];
}

function validateRule(text: unknown): string {
  if (typeof text !== "string" || text.length > longestRule || /[\r\n\0]/.test(text)) {
    throw new Error("Each permission rule must be a single line.");
  }
  const rule = parseRule(text.trim());
  if (!rule) throw new Error("Use action(target) for each permission rule.");
  const problem = problemOf(rule);
  if (problem) throw new Error(problem);
  return text.trim();
}

function problemOf({ action, target }: Rule): string | undefined {
  if (action === "command" || action === "unsandboxed") {
    try {
      expressionOf(target);
      return undefined;
    } catch (error) {
      return (error as Error).message;
    }
  }
  if (target === "*") return undefined;
  if (action.endsWith("_file")) {
    return /[*?]/.test(target) ? "Use a directory path or * for file access." : undefined;
  }
  if (action === "mcp") {
    const isTool = /^[\w.-]+\/(?:\*|[\w.:-]+)$/.test(target);
    return isTool ? undefined : "Use mcp(server/tool) or mcp(server/*).";
  }
  const isHost = /^[a-z\d-]+(?:\.[a-z\d-]+)*$/i.test(target);
  return isHost ? undefined : "Use a hostname or * for URL access.";
}

/**
 * Whether a rule of a deny or ask list is about the operation. What can't be judged counts as meant:
 * these lists may refuse or ask too much, never too little.
 */
export function blockedByZundraRules(
  rules: readonly string[],
  operation: PermissionOperation,
  canonical: CanonicalPath,
): boolean {
  const runs = commandSearch(operation.command ?? "");
  return rules.some((text) => {
    const rule = parseRule(text);
    try {
      return !rule || isMeant(rule, operation, runs, canonical);
    } catch {
      return true;
    }
  });
}

function isMeant(
  { action, target }: Rule,
  { kind, paths, roots, command, urls = [], server, tool }: PermissionOperation,
  runs: (target: string) => boolean,
  canonical: CanonicalPath,
): boolean {
  switch (action) {
    case "read_file":
    case "write_file": {
      if (paths.length === 0 || (action === "write_file" && kind !== "edit")) return false;
      if (target.includes("*") || isExpression(target)) return true;
      const isCovered = coverage(target, roots, canonical);
      return paths.some(isCovered);
    }
    case "command":
      if (command === undefined || target === "*") return command !== undefined;
      return expressionOf(target, command)?.test(command) ?? runs(target);
    case "read_url":
    case "execute_url":
      return urls.some((url) => isHostOf(target, url));
    case "mcp":
      return isToolOf(target, server, tool);
    default:
      return false;
  }
}

/** Whether one rule of an allow list covers the operation whole, so that nobody need be asked. */
export function allowedByZundraRules(
  rules: readonly string[],
  operation: PermissionOperation,
  canonical: CanonicalPath,
): boolean {
  return rules.some((text) => {
    const rule = parseRule(text);
    try {
      return rule !== undefined && isCoveredWhole(rule, operation, canonical);
    } catch {
      return false;
    }
  });
}

function isCoveredWhole(
  { action, target }: Rule,
  { kind, paths, roots, command, urls = [], server, tool }: PermissionOperation,
  canonical: CanonicalPath,
): boolean {
  switch (action) {
    case "read_file":
    case "write_file": {
      if (paths.length === 0 || kind === "execute") return false;
      if (action === "read_file" && kind === "edit") return false;
      return target === "*" || paths.every(coverage(target, roots, canonical));
    }
    case "command":
      return command !== undefined && (target === "*" || isOnlyCommand(command, target));
    case "read_url":
    case "execute_url": {
      const opensBrowser = /browser|execute_url|open_url/.test(tool);
      if (urls.length === 0 || opensBrowser !== (action === "execute_url")) return false;
      return urls.every((url) => isHostOf(target, url));
    }
    case "mcp":
      return isToolOf(target, server, tool);
    default:
      return false;
  }
}

/** Tells of a path whether it is the rule's folder or lies below it, in any of the workspaces. */
function coverage(target: string, roots: readonly string[], canonical: CanonicalPath) {
  const places = isAbsolute(target) ? [target] : roots.map((root) => resolve(root, target));
  const folders = places.map(canonical);
  return (path: string) => {
    const real = canonical(path);
    return folders.some((folder) => isWithin(folder, real));
  };
}

function isToolOf(target: string, server: string | undefined, tool: string): boolean {
  if (server === undefined) return false;
  return target === "*" || target === `${server}/*` || target === `${server}/${tool}`;
}

/** Fails when the address can't be read. "example.com." is the same host as "example.com". */
function isHostOf(target: string, url: string): boolean {
  const host = new URL(url).hostname.toLowerCase().replace(/\.$/, "");
  return target === "*" || `.${host}`.endsWith(`.${target.toLowerCase()}`);
}

const withSingleSpaces = (text: string) => text.trim().replace(/\s+/g, " ");

/** Whether a line of shell is this command, with any arguments but nothing else beside it. */
function isOnlyCommand(command: string, target: string): boolean {
  const expression = expressionOf(target, command);
  if (expression) return expression.testExact(command);
  const line = command.trim();
  // A second line is another command, and a space that isn't plain is a part of the program's name.
  if (/[^\S \t]/.test(line)) return false;
  const [given, wanted] = [withSingleSpaces(line), withSingleSpaces(target)];
  if (given === wanted) return true;
  if (!given.startsWith(`${wanted} `) || /[;&|`$<>]/.test(line)) return false;
  // Some patterns run commands, too: "ls *(e:make:)".
  return readShellCommands(line) !== undefined;
}
