import { delimiter, dirname, isAbsolute, join } from "node:path";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import { engineFolders } from "../home/private-files.ts";

type Environment = Readonly<Record<string, string | undefined>>;

/** Of the program's own environment the engine gets only these: the rest can hold keys. */
const inherited =
  /^(?:LANG|LANGUAGE|LC_[A-Z_]+|TZ|SYSTEMROOT|WINDIR|ComSpec|PATHEXT|(?:HTTPS?|ALL|NO)_PROXY)$/i;

/** Where the engine, and what it starts, look for programs. */
export function processPath(binary: string, env: Environment = process.env): string {
  const system =
    process.platform === "win32"
      ? env.SystemRoot && join(env.SystemRoot, "System32")
      : "/usr/bin:/bin:/usr/sbin:/sbin";
  const folders = (env.PATH ?? system ?? "").split(delimiter).filter((path) => isAbsolute(path));
  return [...new Set([dirname(binary), ...folders])].join(delimiter);
}

export interface EngineEnvironment {
  /** The private home: the engine finds nothing of the user's own. */
  home: string;
  path: string;
  /** How it reaches its models. */
  inference: Environment;
  /** Network and proxy variables that the program has worked out. */
  network: Environment;
}

/** The whole environment of the engine. */
export function processEnvironment(
  { home, path, inference, network }: EngineEnvironment,
  own: Environment = process.env,
): Record<string, string> {
  const kept = Object.entries({ ...own, ...network }).filter(
    (entry): entry is [string, string] => inherited.test(entry[0]) && typeof entry[1] === "string",
  );
  const temporary = join(home, "tmp");
  const direct = (name: "NO_PROXY" | "no_proxy") =>
    ["127.0.0.1", "localhost", network[name] ?? own[name]].filter(Boolean).join(",");
  return {
    ...Object.fromEntries(kept),
    PATH: path,
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, "AppData", "Roaming"),
    LOCALAPPDATA: join(home, "AppData", "Local"),
    TMPDIR: temporary,
    TMP: temporary,
    TEMP: temporary,
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local", "share"),
    XDG_CACHE_HOME: join(home, ".cache"),
    ANTIGRAVITY_GEMINI_DIR: join(home, ".gemini"),
    ANTIGRAVITY_APP_DATA_DIR: join(home, engineFolders.state),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
    ...(inference as Record<string, string>),
    // What the program itself answers on this computer is never reached through a proxy.
    NO_PROXY: direct("NO_PROXY"),
    no_proxy: direct("no_proxy"),
  };
}

export function engineArguments(
  { permission, customAgent }: Pick<RuntimeTurnInput, "permission" | "customAgent">,
  hasSessionWorker: boolean,
): string[] {
  return [
    "acp",
    permission === "full" ? "--dangerously-skip-permissions" : "--sandbox",
    ...(customAgent ? ["--agent", customAgent] : []),
    ...(hasSessionWorker ? ["--process-per-session"] : []),
    "--disable-telemetry",
    "--log-file",
    process.platform === "win32" ? "NUL" : "/dev/null",
  ];
}
