import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { t } from "@zundra/localization/strings";
import type { ChatPermission, ChatScope, ExecutionMode } from "@zundra/protocol/records/choices";

type Access = "read" | "write";

interface Profile {
  files: readonly (readonly [path: string, access: Access])[];
  network: boolean;
}

/** Folders outside the workspace that tools need on each system. */
const toolFolders: Readonly<Record<string, readonly string[]>> = {
  darwin: [
    "/System/Library",
    "/Library/Developer",
    "/Library/Frameworks",
    "/opt/homebrew",
    "/usr/local",
  ],
  linux: ["/usr/local"],
};

/** The sandboxes that the Codex engine may put a thread into, as a part of its configuration. */
export function permissionConfigForPlatform(platform: string): string {
  const tools = (toolFolders[platform] ?? []).map((path) => [path, "read"] as const);
  const profiles: Record<string, Profile> = {
    "folder-read": {
      files: [[":minimal", "read"], [":workspace_roots", "read"], ...tools],
      network: false,
    },
    "folder-edit": {
      files: [
        [":minimal", "read"],
        [":workspace_roots", "write"],
        [":tmpdir", "write"],
        [":slash_tmp", "write"],
        ...tools,
      ],
      network: true,
    },
    "computer-read": { files: [[":root", "read"]], network: false },
    "computer-edit": { files: [[":root", "write"]], network: true },
  };
  const tables = Object.entries(profiles).flatMap(([name, { files, network }]) => [
    [fileTable(name), ...files.map(fileLine)],
    [`[permissions.${name}.network]`, `enabled = ${network}`],
  ]);
  if (platform === "win32") tables.unshift(["[windows]", 'sandbox = "mxc"']);
  return tables.map((lines) => lines.join("\n")).join("\n\n");
}

const fileTable = (profile: string) => `[permissions.${profile}.filesystem]`;
const fileLine = ([path, access]: readonly [string, Access]) =>
  `${JSON.stringify(path)} = ${JSON.stringify(access)}`;

export const PERMISSION_CONFIG = permissionConfigForPlatform(process.platform);

/** Lets an engine that was installed elsewhere read its own executable inside its sandboxes. */
export function permissionConfigForEngine(executable: string): string {
  const paths = new Set([resolve(executable), realpathSync(executable)]);
  const lines = Array.from(paths, (path) => fileLine([path, "read"]));
  return ["folder-read", "folder-edit"].reduce((config, profile) => {
    const header = fileTable(profile);
    return config.replace(header, () => [header, ...lines].join("\n"));
  }, PERMISSION_CONFIG);
}

export interface ThreadPolicy {
  permissions: string;
  approvalPolicy: "on-request" | "never";
}

/** The sandbox of a chat's thread, and whether the engine may ask to leave it. */
export function permissionParams(chat: {
  executionMode?: ExecutionMode | undefined;
  readOnly?: boolean | undefined;
  permission: ChatPermission;
  scope: ChatScope;
}): ThreadPolicy {
  const mayChange = chat.executionMode !== "plan" && !chat.readOnly;
  if (mayChange && chat.permission === "full") {
    return { permissions: ":danger-full-access", approvalPolicy: "never" };
  }
  const place = chat.scope === "computer" ? "computer" : "folder";
  const access = mayChange && chat.permission === "edit" ? "edit" : "read";
  return { permissions: `${place}-${access}`, approvalPolicy: "on-request" };
}

/**
 * Resolves the links in a path, of which the last folders may not exist yet. The engine must get to
 * write below exactly this path: a link that leads nowhere is refused, not replaced by its parent.
 */
export function canonicalWorkspacePath(path: string): string {
  const absolute = resolve(path);
  try {
    return realpathSync(absolute);
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
    if (!isMissing || dirname(absolute) === absolute) throw error;
    if (lstatSync(absolute, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error("An unresolved workspace link was preserved.", { cause: error });
    }
    return join(canonicalWorkspacePath(dirname(absolute)), basename(absolute));
  }
}

const permissions: readonly unknown[] = ["ask", "edit", "full"] satisfies ChatPermission[];
const scopes: readonly unknown[] = ["scratch", "folder", "computer"] satisfies ChatScope[];

export function validatePermission(value: unknown): ChatPermission {
  if (!permissions.includes(value)) throw new Error(t("error.permissionMode"));
  return value as ChatPermission;
}

export function validateScope(value: unknown): ChatScope {
  if (!scopes.includes(value)) throw new Error(t("error.scopeKind"));
  return value as ChatScope;
}
