import { join } from "node:path";
import type { PermissionRules } from "@zundra/protocol/records/extensions";
import { isRecord } from "@zundra/protocol/values";
import {
  changePrivateJson,
  engineFolders,
  privateJson,
  writePrivateJson,
} from "./private-files.ts";
import type { EnginePermissions, SearchCapabilities, SettingsTurn } from "./records.ts";

export const settingsFile = join(engineFolders.state, "settings.json");
/** Which of the engine's rules come from the program, so that they can go again. */
export const policyFile = ".zundra-permission-policy.json";

interface Policy {
  format: 1;
  /** What the program forbids by itself. */
  added: string[];
  /** The whole list as it was written: whoever has changed it since means it as it stands. */
  writtenDeny: string[];
  writtenAsk?: string[];
  /** The rules of the user's settings in the program that nobody has also written here. */
  managed?: PermissionRules;
}

const lists = ["allow", "ask", "deny"] as const;

/**
 * Sets up the engine for a turn. Whatever the user has written into its settings stays: other keys as they are,
 * and rules beside those that come from the program.
 */
export async function sessionSettings(
  home: string,
  turn: SettingsTurn,
  capabilities: SearchCapabilities,
): Promise<EnginePermissions> {
  const settingsPath = join(home, settingsFile);
  const policyPath = join(home, policyFile);
  const before = readPolicy(policyPath);
  const rulesFor = (settings: Record<string, unknown>) =>
    mergeRules(settings.permissions ?? lostRules(before), turn, capabilities, before);

  const { managed } = rulesFor(privateJson(settingsPath) ?? {}).policy;
  if (managed && holdsMore(managed, before?.managed)) {
    // Killed right after the settings are written, the program would take its own rules for the user's.
    const both = joined(before?.managed, managed);
    await writePrivateJson(policyPath, { ...(before ?? newPolicy), managed: both });
  }
  let merged: MergedRules | undefined;
  await changePrivateJson(settingsPath, (settings) => {
    merged = rulesFor(settings);
    return { ...settings, ...settingsOf(turn), permissions: merged.permissions };
  });
  const { rules, policy } = merged!;
  if (!isSame(policy, before)) await writePrivateJson(policyPath, policy);
  return rules;
}

/** Without the settings, what forbids or asks is still known, and what allows is not given back. */
const lostRules = (before: Policy | undefined) =>
  before ? { ask: before.writtenAsk ?? [], deny: before.writtenDeny } : {};

/**
 * Without the policy nobody knows any more which rules came from the program. What allows then counts only where the
 * program's own settings have it.
 */
export const forgetAllowed = (home: string): Promise<void> =>
  changePrivateJson(join(home, settingsFile), ({ permissions, ...settings }) =>
    isRecord(permissions) ? { ...settings, permissions: { ...permissions, allow: [] } } : undefined,
  );

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

interface MergedRules {
  /** As the engine's settings have them, with whatever else stands there. */
  permissions: object;
  rules: EnginePermissions;
  policy: Policy;
}

function mergeRules(
  present: unknown,
  turn: SettingsTurn,
  capabilities: SearchCapabilities,
  before: Policy | undefined,
): MergedRules {
  if (!isRecord(present)) throw unreadable();
  const own = ownRules(present, before);
  const given = turn.permissionRules;
  const rules = joined(own, given ?? before?.managed);
  const added = required(turn, capabilities).filter((rule) => !rules.deny.includes(rule));
  rules.deny.push(...added);
  const managed = given ? without(given, own) : before?.managed;
  const shown = lists.filter(
    (name) => name === "deny" || name in present || rules[name].length > 0,
  );
  return {
    permissions: { ...present, ...Object.fromEntries(shown.map((name) => [name, rules[name]])) },
    rules,
    policy: {
      format: 1,
      added,
      writtenDeny: rules.deny,
      writtenAsk: rules.ask,
      ...(managed && { managed }),
    },
  };
}

const newPolicy: Policy = { format: 1, added: [], writtenDeny: [] };

function settingsOf({ permission, executionMode, readOnly, googleAccountId }: SettingsTurn) {
  const isFull = permission === "full";
  const mayChange = executionMode !== "plan" && !readOnly;
  return {
    modelProvider: googleAccountId ? "" : "gemini",
    historySize: 0,
    agentMode: permission === "edit" && mayChange ? "accept-edits" : "",
    toolPermission: isFull && mayChange ? "always-proceed" : "request-review",
    allowNonWorkspaceAccess: isFull,
    enableTerminalSandbox: !isFull,
    artifactReviewPolicy: isFull && mayChange ? "always-proceed" : "asks-for-review",
    showTips: false,
    enableTelemetry: false,
    notifications: false,
    useG1Credits: false,
  };
}

/** What the program forbids whatever the user's rules say. */
function required({ permission }: SettingsTurn, capabilities: SearchCapabilities): string[] {
  const mayReadWeb = capabilities.googleSearch && capabilities.urlContext;
  return [
    ...(permission === "full" ? [] : ["unsandboxed(*)"]),
    ...(mayReadWeb ? [] : ["read_url(*)", "execute_url(*)"]),
  ];
}

/** The rules that nobody but the user has put there. */
function ownRules(present: Record<string, unknown>, before: Policy | undefined): PermissionRules {
  const [allow, ask, deny] = lists.map((name) => {
    const list = present[name] ?? [];
    if (!isRuleList(list)) throw unreadable();
    const managed = before?.managed?.[name] ?? [];
    return list.filter((rule) => !managed.includes(rule));
  });
  const isUntouched = before && isSame(present.deny, before.writtenDeny);
  return {
    allow: allow!,
    ask: ask!,
    deny: isUntouched ? deny!.filter((rule) => !before.added.includes(rule)) : deny!,
  };
}

const joined = (first: PermissionRules | undefined, second: PermissionRules | undefined) =>
  eachList((name) => [...new Set([...(first?.[name] ?? []), ...(second?.[name] ?? [])])]);

const without = (rules: PermissionRules, others: PermissionRules) =>
  eachList((name) => rules[name].filter((rule) => !others[name].includes(rule)));

const holdsMore = (rules: PermissionRules, known: PermissionRules | undefined) =>
  lists.some((name) => rules[name].some((rule) => !known?.[name].includes(rule)));

const eachList = (rules: (name: keyof PermissionRules) => string[]): PermissionRules => ({
  allow: rules("allow"),
  ask: rules("ask"),
  deny: rules("deny"),
});

function readPolicy(path: string): Policy | undefined {
  const policy = privateJson(path);
  if (!policy) return undefined;
  const { format, added, writtenDeny, writtenAsk = [], managed } = policy;
  const isRules = (value: unknown) =>
    isRecord(value) && lists.every((name) => isRuleList(value[name]));
  const isValid =
    format === 1 &&
    isRuleList(added) &&
    isRuleList(writtenDeny) &&
    isRuleList(writtenAsk) &&
    (managed === undefined || isRules(managed));
  if (!isValid) throw unreadable();
  return policy as unknown as Policy;
}

const isRuleList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((rule) => typeof rule === "string" && rule !== "");

const unreadable = () => new Error("Zundra could not read this chat's permission settings.");
