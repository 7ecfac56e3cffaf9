import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { useCredential } from "./credential.ts";
import { stateFolder } from "./home.ts";
import { unlucky } from "./luck/waiting.ts";
import { Fault, note } from "./record.ts";
import type { Setting } from "./setting.ts";
import { checkPayer } from "./start.ts";

interface TerminalSettings {
  modelProvider: string;
  statusLine?: { type: string; command: string; enabled: boolean; stack_with_default: boolean };
  [more: string]: unknown;
}

interface Flags {
  isFull: boolean;
  prompt: string | undefined;
}

function readFlags(given: readonly string[], hasModel: boolean): Flags {
  const rest = [...given];
  const isFull = rest.shift() === "--dangerously-skip-permissions";
  const take = (flag: string) => (rest[0] === flag ? rest.splice(0, 2)[1] : undefined);
  if ((take("--model") !== undefined) !== hasModel)
    throw new Fault("A model is named for a key alone");
  const prompt = take("--prompt-interactive");
  if (!isDeepStrictEqual(rest, ["--log-file", "/dev/null"])) {
    throw new Fault(`Wrong arguments of a terminal: ${given.join(" ")}`);
  }
  return { isFull, prompt };
}

function checkEnvironment(home: string): void {
  const expected: Record<string, string> = {
    HOME: home,
    USERPROFILE: home,
    TMPDIR: join(home, "tmp"),
    TERM: "xterm-256color",
    COLORTERM: "truecolor",
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local/share"),
    XDG_CACHE_HOME: join(home, ".cache"),
    ANTIGRAVITY_GEMINI_DIR: join(home, ".gemini"),
    ANTIGRAVITY_APP_DATA_DIR: stateFolder(home),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
    NO_PROXY: "127.0.0.1,localhost",
  };
  const others =
    /^(?:PATH|LANG|ZUNDRA_LAUNCH|__CF_USER_TEXT_ENCODING|GEMINI_API_KEY|GOOGLE_GEMINI_BASE_URL)$/;
  const given = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !others.test(name)),
  );
  if (!isDeepStrictEqual(given, expected)) {
    throw new Error(`The environment of a terminal is ${Object.keys(given).join(", ")}`);
  }
}

function readSettings(home: string, version: string): TerminalSettings {
  const path = join(stateFolder(home), "settings.json");
  const settings = JSON.parse(readFileSync(path, "utf8")) as TerminalSettings;
  const isService = basename(dirname(dirname(home))) === "services";
  const isOwn = basename(dirname(dirname(home))) === "zundra-terminal";
  if ((!isService && !isOwn) || basename(dirname(home)) !== version) {
    throw new Fault(`${home} is no home of a terminal`);
  }
  const known = [
    "modelProvider",
    "enableTelemetry",
    "statusLine",
    "agentMode",
    "toolPermission",
    "allowNonWorkspaceAccess",
    "enableTerminalSandbox",
  ];
  const other = Object.keys(settings).find((name) => !known.includes(name));
  if (other) throw new Fault(`settings.json of a terminal holds ${other}`);
  return settings;
}

/** Before each call of a model this says that there is to be none. */
function isReadOnly(home: string): boolean {
  const path = join(home, ".gemini/config/hooks.json");
  if (!existsSync(path)) return false;
  const hooks = JSON.parse(readFileSync(path, "utf8")) as Record<
    string,
    { PreInvocation?: { command: string }[] }
  >;
  const [hook] = hooks["zundra-read-only-status"]?.PreInvocation ?? [];
  const answer = spawnSync("/bin/sh", ["-c", hook?.command ?? ""], { encoding: "utf8" }).stdout;
  return answer === '{"terminationBehavior":"terminate"}';
}

const privacy = { rows: ["Yes", "Previous", "Done"] } as const;

/** The screens that a new home shows first. */
class FirstScreens {
  readonly #file: string;
  #isWelcomed = false;
  #isTicked = true;
  #cursor = 0;

  constructor(home: string) {
    this.#file = join(stateFolder(home), "answered.json");
  }

  get areDone(): boolean {
    return existsSync(this.#file);
  }

  shown(): string {
    if (unlucky("signInScreen")) return "Sign in with Google to go on";
    if (!this.#isWelcomed) return "Welcome to Antigravity CLI\r\nPress Enter";
    const row = (name: string, index: number) => {
      const box = name === "Yes" ? `[${this.#isTicked ? "x" : " "}] ` : "";
      return `${index === this.#cursor ? ">" : " "} ${box}${name}`;
    };
    return [
      "Terms of Service & Data Use",
      "To help improve our products, Google may collect and use my Interactions",
      ...privacy.rows.map(row),
    ].join("\r\n");
  }

  press(key: string): void {
    if (!this.#isWelcomed) {
      if (key === "\r") this.#isWelcomed = true;
      return;
    }
    const isForward = key === "\u001b[B" || key === "\u001b[C";
    if (isForward) this.#cursor = Math.min(this.#cursor + 1, privacy.rows.length - 1);
    if (key !== "\r") return;
    if (this.#cursor === 0) this.#isTicked = !this.#isTicked;
    if (this.#cursor !== 2) return;
    if (this.#isTicked) throw new Fault("The use of data was agreed to in the user's place");
    writeFileSync(this.#file, "{}");
  }
}

const usualQuota = {
  weekly: { remaining_fraction: 0.8, reset_in_seconds: 86_400 },
  "gemini-5h": { remaining_fraction: 0.25, reset_in_seconds: 3600 },
  "3p_claude": { remaining_fraction: 1 },
};

const draw = (text: string) => process.stdout.write(`\u001b[2J\u001b[H${text}`);

/** The engine's own interface. It runs until its terminal is gone. */
export function serveTerminal(given: readonly string[], { version, account }: Setting): void {
  const home = process.env.HOME ?? "";
  if (!process.stdin.isTTY || !process.stdout.isTTY) throw new Fault("This is no terminal");
  checkEnvironment(home);
  const settings = readSettings(home, version);
  const hasKey = settings.modelProvider === "gemini";
  checkPayer(settings.modelProvider);
  const { prompt } = readFlags(given, hasKey);
  if (!hasKey) useCredential(home);
  if (prompt !== "/usage" && isReadOnly(home)) throw new Fault("A model is asked, and may not be");

  const screens = new FirstScreens(home);
  const tellStatus = (quota?: object) => {
    const { statusLine } = settings;
    if (!statusLine?.enabled || unlucky("noStatus")) return;
    const { email, tier } = account;
    const status = { email, plan_tier: tier, agent_state: "idle", ...(quota && { quota }) };
    const input = JSON.stringify(status);
    const { status: code } = spawnSync("/bin/sh", ["-c", statusLine.command], { input });
    note("status-line", { code });
  };
  const work = () => {
    const { columns: cols, rows } = process.stdout;
    note("terminal", { cols, rows });
    if (unlucky("terminalFlood")) process.stdout.write("flood ".repeat(500_000));
    draw("Usage");
    tellStatus();
    if (!unlucky("tierOnly")) setTimeout(() => tellStatus(account.quota ?? usualQuota), 200);
  };
  process.stdin.setRawMode(true);
  process.stdin.on("data", (keys: Buffer) => {
    if (screens.areDone) return;
    screens.press(keys.toString());
    if (screens.areDone) work();
    else draw(screens.shown());
  });
  process.stdin.on("end", () => process.exit(0));
  if (screens.areDone) setTimeout(work, 300);
  else draw(screens.shown());
}
