import { lstatSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type { EngineProgram } from "../host.ts";
import { changePrivateJson, engineFolders } from "../home/private-files.ts";
import type { TerminalInput } from "./terminal-input.ts";

const settingsProblems = {
  redirected: "The managed terminal settings were redirected.",
  invalid: "The managed terminal settings are invalid.",
};
const serviceProblems = {
  redirected: "The private service configuration was redirected.",
  invalid: "The private service configuration is invalid.",
};
/** Answers before every call of a model that there is to be none. */
const endInvocation = `/usr/bin/printf '%s' '{"terminationBehavior":"terminate"}'`;

/** The private home of one service, or of all sessions that one source pays for. */
export function terminalHome(
  root: string,
  { version }: EngineProgram,
  { source, profileKey }: TerminalInput,
): string {
  const folders = profileKey
    ? ["runtime", "zundra", "services", version, profileKey]
    : ["runtime", "zundra-terminal", version, source];
  try {
    const home = privateRuntimeDirectory(root, folders);
    for (const inner of [["tmp"], engineFolders.state.split("/")]) {
      privateRuntimeDirectory(home, inner);
    }
    return home;
  } catch (error) {
    throw new Error("The managed terminal home was redirected.", { cause: error });
  }
}

/** What the user or the engine has put into these files beside it stays. */
export async function writeTerminalSettings(home: string, input: TerminalInput): Promise<void> {
  const { source, permission, statusCommand: command, readOnly } = input;
  const isFull = permission === "full";
  const statusLine = { type: "command", command, enabled: true, stack_with_default: false };
  const own = {
    modelProvider: source === "google-api" ? "gemini" : "",
    enableTelemetry: false,
    ...(command !== undefined && { statusLine }),
    agentMode: permission === "edit" ? "accept-edits" : "",
    toolPermission: isFull ? "always-proceed" : "request-review",
    allowNonWorkspaceAccess: isFull,
    enableTerminalSandbox: !isFull,
  };
  const settings = join(home, engineFolders.state, "settings.json");
  await changePrivateJson(settings, (before) => ({ ...before, ...own }), settingsProblems);
  if (!readOnly) return;

  const config = join(home, engineFolders.config);
  if (lstatSync(config, { throwIfNoEntry: false })?.isDirectory() === false) {
    throw new Error(serviceProblems.redirected);
  }
  privateRuntimeDirectory(home, engineFolders.config.split("/"));
  const hook = { type: "command", command: endInvocation, timeout: 2 };
  await changePrivateJson(
    join(config, "hooks.json"),
    (before) => ({ ...before, "zundra-read-only-status": { PreInvocation: [hook] } }),
    serviceProblems,
  );
}

/** The whole environment of the terminal: nothing else is inherited. */
export function terminalEnvironment(
  home: string,
  binary: string,
  inference: Readonly<Record<string, string>> = {},
): Record<string, string> {
  const { PATH = "", LANG = "en_US.UTF-8" } = process.env;
  return {
    PATH: [dirname(binary), ...PATH.split(delimiter).filter(Boolean)].join(delimiter),
    HOME: home,
    USERPROFILE: home,
    TMPDIR: join(home, "tmp"),
    TERM: "xterm-256color",
    COLORTERM: "truecolor",
    LANG,
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local", "share"),
    XDG_CACHE_HOME: join(home, ".cache"),
    ANTIGRAVITY_GEMINI_DIR: join(home, ".gemini"),
    ANTIGRAVITY_APP_DATA_DIR: join(home, engineFolders.state),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
    NO_PROXY: "127.0.0.1,localhost",
    ...inference,
  };
}
