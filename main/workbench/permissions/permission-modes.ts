import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import type { ChatPermission, ChatScope, ExecutionMode } from "@zundra/protocol/records/choices";

type Access = "read" | "write";

interface Profile {
  files: readonly (readonly [path: string, access: Access])[];
  network: Readonly<Record<string, boolean>>;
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

/**
 * The sandboxes that the Codex engine may put a thread into, as a part of its configuration. In those
 * of a folder it can read `readable` as well.
 */
export function permissionConfigForPlatform(
  platform: string,
  readable: readonly string[] = [],
): string {
  // A path that came twice would make the whole configuration invalid.
  const folders = new Set([...(toolFolders[platform] ?? []), ...readable]);
  const tools = Array.from(folders, (path) => [path, "read"] as const);
  const temporary = [
    [":tmpdir", "write"],
    [":slash_tmp", "write"],
  ] as const;
  const none = { enabled: false };
  // The engine's proxy is a network that leads nowhere, as it lets no host through. Commands can still speak with
  // what they start themselves. Elsewhere than on Linux, that would be every port of this computer.
  const own = { enabled: true, ...(platform === "linux" && { allow_local_binding: true }) };
  const profiles: Record<string, Profile> = {
    "folder-read": {
      files: [[":minimal", "read"], [":workspace_roots", "read"], ...tools],
      network: none,
    },
    "folder-edit": {
      files: [[":minimal", "read"], [":workspace_roots", "write"], ...temporary, ...tools],
      network: own,
    },
    "computer-read": { files: [[":root", "read"]], network: none },
    // The engine asks before it edits files, so the program can tell those apart that other programs obey.
    "computer-edit": { files: [[":root", "read"], ...temporary], network: own },
  };
  const tables = Object.entries(profiles).flatMap(([name, { files, network }]) => [
    [
      `[permissions.${name}.filesystem]`,
      ...files.map(([path, access]) => `${JSON.stringify(path)} = "${access}"`),
    ],
    [
      `[permissions.${name}.network]`,
      ...Object.entries(network).map(([key, value]) => `${key} = ${value}`),
    ],
  ]);
  if (platform === "win32") tables.unshift(["[windows]", 'sandbox = "mxc"']);
  return tables.map((lines) => lines.join("\n")).join("\n\n");
}

/**
 * Lets an engine read more folders, such as the copy that it runs from: without that one, no command
 * runs on Linux. They may be made later, so their paths stand as they are given.
 */
export function permissionConfigForEngine(folders: readonly string[]): string {
  return permissionConfigForPlatform(process.platform, folders);
}

export interface ThreadPolicy {
  permissions: string;
  /** With "never" the engine refuses what it would ask about, full access or not. */
  approvalPolicy: "on-request";
}

/**
 * Every thread begins with the right to read. One that begins with more makes the engine trust its
 * folder for good, and a foreign repository's own settings may then run programs unasked.
 */
export function threadStart(): ThreadPolicy {
  return { permissions: "folder-read", approvalPolicy: "on-request" };
}

/**
 * The sandbox of a chat's turn, and whether the engine may ask to leave it. Each turn brings its own,
 * and so does a thread that is resumed or forked.
 */
export function turnPolicy(chat: {
  executionMode?: ExecutionMode | undefined;
  readOnly?: boolean | undefined;
  permission: ChatPermission;
  scope: ChatScope;
}): ThreadPolicy {
  const mayChange = chat.executionMode !== "plan" && !chat.readOnly;
  if (mayChange && chat.permission === "full") {
    return { permissions: ":danger-full-access", approvalPolicy: "on-request" };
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
