import { readFileSync, realpathSync } from "node:fs";
import { delimiter, isAbsolute, join } from "node:path";
import { type TurnFlags } from "./home.ts";
import { Fault } from "./record.ts";
import { programFolder } from "./setting.ts";

const isWindows = process.platform === "win32";

/** The flags of a turn. They come in one order only. */
export function turnFlags(given: readonly string[]): TurnFlags {
  const rest = [...given];
  const take = (flag: string) => rest[0] === flag && rest.shift() !== undefined;
  take("acp");
  const isFull = take("--dangerously-skip-permissions");
  if (!isFull && !take("--sandbox"))
    throw new Fault("Neither full access nor a sandbox is asked for");
  const agent = take("--agent") ? rest.shift() : undefined;
  const hasWorker = take("--process-per-session");
  const ending = ["--disable-telemetry", "--log-file", isWindows ? "NUL" : "/dev/null"];
  if (JSON.stringify(rest) !== JSON.stringify(ending)) {
    throw new Fault(`Wrong arguments, or in a wrong order: ${given.join(" ")}`);
  }
  return { isFull, hasWorker, ...(agent !== undefined && { agent }) };
}

/** What the launcher and the system itself put into every environment. */
const fromOutside = /^(?:ZUNDRA_LAUNCH|__CF_USER_TEXT_ENCODING)$/;
const inherited =
  /^(?:LANG|LANGUAGE|LC_[A-Z_]+|TZ|SYSTEMROOT|WINDIR|COMSPEC|PATHEXT|HTTPS?_PROXY|ALL_PROXY)$/i;

/** Nothing of the user's environment may reach the engine but what is listed here. Gives the home. */
export function checkTurnEnvironment(): string {
  const { env } = process;
  const home = env.HOME ?? "";
  if (!isAbsolute(home)) throw new Fault("HOME is missing");
  const fixed: Record<string, string> = {
    USERPROFILE: home,
    APPDATA: join(home, "AppData/Roaming"),
    LOCALAPPDATA: join(home, "AppData/Local"),
    TMPDIR: join(home, "tmp"),
    TMP: join(home, "tmp"),
    TEMP: join(home, "tmp"),
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local/share"),
    XDG_CACHE_HOME: join(home, ".cache"),
    ANTIGRAVITY_GEMINI_DIR: join(home, ".gemini"),
    ANTIGRAVITY_APP_DATA_DIR: join(home, ".gemini/antigravity-cli"),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
  };
  for (const [name, value] of Object.entries(fixed)) {
    if (env[name] !== value) throw new Fault(`${name} is ${env[name] ?? "missing"}, not ${value}`);
  }
  for (const name of ["NO_PROXY", "no_proxy"]) {
    if (!/^127\.0\.0\.1,localhost(?:,|$)/.test(env[name] ?? "")) {
      throw new Fault(`${name} does not begin with this computer`);
    }
  }
  const paths = (env.PATH ?? "").split(delimiter);
  if (realpathSync(paths[0] || "/") !== realpathSync(programFolder) || !paths.every(isAbsolute)) {
    throw new Fault("PATH does not begin with the engine's folder, or holds a relative one");
  }
  const other = [
    "HOME",
    "PATH",
    "NO_PROXY",
    "no_proxy",
    "GEMINI_API_KEY",
    "GOOGLE_GEMINI_BASE_URL",
  ];
  const known = new Set([...Object.keys(fixed), ...other]);
  const stranger = Object.keys(env).find(
    (name) => !known.has(name) && !inherited.test(name) && !fromOutside.test(name),
  );
  if (stranger) throw new Fault(`The environment holds ${stranger}`);
  return home;
}

/** Without a Google account the engine needs a key and an address, with one it gets neither. */
export function checkPayer(modelProvider: string): void {
  const { GEMINI_API_KEY: key, GOOGLE_GEMINI_BASE_URL: address } = process.env;
  const needed = modelProvider === "gemini";
  if (Boolean(key) !== needed || Boolean(address) !== needed) {
    throw new Fault("The model's key and address do not fit modelProvider");
  }
}

/** A turn's process leads its group, so that all of it can be ended at once. */
export function checkGroup(): void {
  if (process.platform !== "linux") return;
  if (groupOf("self") !== process.pid)
    throw new Fault("The process does not lead a group of its own");
}

export function groupOf(process: string): number {
  const status = readFileSync(`/proc/${process}/stat`, "latin1");
  return Number(status.slice(status.lastIndexOf(")") + 2).split(" ")[2]);
}
