import { accessSync, constants, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, dirname, join, resolve } from "node:path";

/** How the Codex packages name the systems that they are built for. */
const codexTargets: Record<string, string> = {
  "darwin-arm64": "aarch64-apple-darwin",
  "darwin-x64": "x86_64-apple-darwin",
  "linux-arm64": "aarch64-unknown-linux-musl",
  "linux-x64": "x86_64-unknown-linux-musl",
  "win32-arm64": "aarch64-pc-windows-msvc",
  "win32-x64": "x86_64-pc-windows-msvc",
};

/** Where the executable lies in a Codex package; nothing for a system that has no build. */
export function codexRuntimeEntrypoint(
  platform: string = process.platform,
  arch: string = process.arch,
): string | undefined {
  const target = codexTargets[`${platform}-${arch}`];
  return target && `vendor/${target}/bin/${platform === "win32" ? "codex.exe" : "codex"}`;
}

/** The user's own copies of an agent's command, in search order, each real file once. */
export function localAgentCandidates(command: string): string[] {
  const found = new Map<string, string>();
  for (const folder of searchFolders()) {
    for (const path of candidatesIn(folder, command)) {
      const file = realExecutable(path);
      if (file && !found.has(file)) found.set(file, path);
    }
  }
  return [...found.values()];
}

function searchFolders(): string[] {
  const { PATH = "", USERPROFILE, LOCALAPPDATA, APPDATA } = process.env;
  const usual =
    process.platform === "win32"
      ? [
          join(USERPROFILE || homedir(), ".local", "bin"),
          LOCALAPPDATA && join(LOCALAPPDATA, "Programs", "Antigravity", "bin"),
          APPDATA && join(APPDATA, "npm"),
        ]
      : [join(homedir(), ".local", "bin"), "/opt/homebrew/bin", "/usr/local/bin"];
  // "." in the search path is another folder for each program that reads it.
  return [...PATH.split(delimiter), ...usual].flatMap((folder) => (folder ? resolve(folder) : []));
}

function candidatesIn(folder: string, command: string): string[] {
  const windows = process.platform === "win32";
  const file = windows && !/\.exe$/i.test(command) ? `${command}.exe` : command;
  const launcher = join(folder, file);
  if (command === "codex") return [launcher, ...packagedCodex(folder, launcher)];
  if (command === "claude" && windows) return [launcher, ...packagedClaude(folder)];
  return [launcher];
}

/** Where a package client keeps the packages whose launchers it puts into `folder`. */
function packageFolders(folder: string): string[] {
  const parent = dirname(folder);
  return [
    join(folder, "node_modules"),
    join(parent, "node_modules"),
    join(parent, "lib", "node_modules"),
  ];
}

function packagedCodex(folder: string, launcher: string): string[] {
  const entrypoint = codexRuntimeEntrypoint();
  if (!entrypoint) return [];
  const build = `codex-${process.platform}-${process.arch}`;
  return [...packageFolders(folder), ...foldersOfLinkedCodex(launcher)].flatMap((packages) =>
    ["codex", build].map((name) => join(packages, "@openai", name, entrypoint)),
  );
}

/** A launcher may be a link into its package, whose builds lie inside or beside it. */
function foldersOfLinkedCodex(launcher: string): string[] {
  try {
    const home = dirname(dirname(realpathSync(launcher)));
    const scope = dirname(home);
    if (basename(home) !== "codex" || basename(scope) !== "@openai") return [];
    return [join(home, "node_modules"), dirname(scope)];
  } catch {
    return [];
  }
}

function packagedClaude(folder: string): string[] {
  return packageFolders(folder).map((packages) =>
    join(packages, "@anthropic-ai", `claude-code-win32-${process.arch}`, "claude.exe"),
  );
}

function realExecutable(path: string): string | undefined {
  try {
    accessSync(path, constants.X_OK);
    const file = realpathSync(path);
    return statSync(file).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}
