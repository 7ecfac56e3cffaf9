import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { delimiter, join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { launch } from "@zundra/system/owned-process";
import { sanitizeCaCertificateEnv } from "../../../network/child-network-env.ts";

export interface InstallerCommand {
  executable: string;
  args: readonly string[];
}

export interface InstallerOptions {
  /** Of the user: also where it works. */
  home: string;
  /** A private folder for its output and its temporary files. */
  folder: string;
  signal: AbortSignal;
  onPhase?: (phase: "downloading" | "installing") => void;
  clock?: Clock;
}

export interface InstallerEnd {
  /** Null when it could not finish: stopped, out of time, or printing without end. */
  code: number | null;
  /** The end of what it printed. Only for finding out what went wrong: it can hold private paths. */
  output: string;
}

const limitMs = 600_000;
/** npm takes four seconds to put back what it had removed; killed before, it leaves no tool at all. */
const endMs = 30_000;
const pauseMs = 100;
const longestOutput = 16 * 1024 * 1024;
const keptCharacters = 65_536;

/** What an installer finds of the program's environment: no key, and no setting of ours. */
const inherited =
  "PATH USER LOGNAME SHELL LANG LC_ALL HTTP_PROXY HTTPS_PROXY ALL_PROXY http_proxy https_proxy all_proxy SSL_CERT_FILE CODEX_CA_CERTIFICATE NODE_EXTRA_CA_CERTS CLAUDE_CONFIG_DIR ANTIGRAVITY_GEMINI_DIR ANTIGRAVITY_APP_DATA_DIR DISABLE_UPDATES".split(
    " ",
  );

function installerEnvironment(
  home: string,
  temporary: string,
  own: NodeJS.ProcessEnv = process.env,
): Record<string, string | undefined> {
  const found = inherited.flatMap((name) => (own[name] ? [[name, own[name]]] : []));
  const folders = [
    ...(own.PATH ?? "").split(delimiter).filter(Boolean),
    join(home, ".local", "bin"),
    "/opt/homebrew/bin",
    "/usr/local/bin",
  ];
  const environment: Record<string, string | undefined> = {
    ...Object.fromEntries(found),
    PATH: [...new Set(folders)].join(delimiter),
    HOME: home,
    USERPROFILE: home,
    TMPDIR: temporary,
    TMP: temporary,
    TEMP: temporary,
    HOMEBREW_NO_AUTO_UPDATE: "1",
    HOMEBREW_NO_INSTALL_CLEANUP: "1",
    HOMEBREW_NO_ENV_HINTS: "1",
    NO_PROXY: "127.0.0.1,localhost,::1",
    no_proxy: "127.0.0.1,localhost,::1",
  };
  sanitizeCaCertificateEnv(environment);
  return environment;
}

/** Its first argument gets the output, so that an installer still has one when the program was killed. */
const intoFile = 'output=$1; shift; exec "$@" >"$output" 2>&1 </dev/null';

/**
 * Runs a package manager to its end. It outlives the program, and gets time to put back what it has taken apart
 * when it is stopped. Settles when nothing of it runs any more.
 */
export async function runInstaller(
  { executable, args }: InstallerCommand,
  { home, folder, signal, onPhase, clock = steadyClock }: InstallerOptions,
): Promise<InstallerEnd> {
  if (signal.aborted) return { code: null, output: "" };
  const path = join(folder, "output");
  const output = new InstallerOutput(path, onPhase);
  const installer = launch("/bin/sh", ["-c", intoFile, "sh", path, executable, ...args], {
    cwd: home,
    env: installerEnvironment(home, folder),
    outlives: true,
    stopTimes: { terminate: endMs },
  });
  installer.stdout.resume();
  installer.stderr.resume();
  let stopping: Promise<unknown> | undefined;
  const stop = () => {
    stopping ??= installer.stop().catch(() => {});
  };
  let isLate = false;
  const cancelLimit = clock.after(limitMs, () => {
    isLate = true;
    stop();
  });
  const watch = setInterval(() => {
    if (output.read() > longestOutput) stop();
  }, pauseMs);
  signal.addEventListener("abort", stop);
  try {
    await installer.ended.catch(() => {});
    await stopping;
  } finally {
    clearInterval(watch);
    cancelLimit();
    signal.removeEventListener("abort", stop);
  }
  output.read();
  const { code } = await installer.exited;
  if (isLate) return { code: null, output: "The update process timed out." };
  return { code: stopping ? null : code, output: output.end };
}

/** Follows the file that an installer writes. */
class InstallerOutput {
  /** The last of it. */
  end = "";
  readonly #path: string;
  readonly #onPhase: InstallerOptions["onPhase"];
  readonly #decoder = new StringDecoder();
  readonly #buffer = Buffer.alloc(256 * 1024);
  #size = 0;

  constructor(path: string, onPhase: InstallerOptions["onPhase"]) {
    this.#path = path;
    this.#onPhase = onPhase;
  }

  /** Takes in what is new; gives the size of all. */
  read(): number {
    let file: number;
    try {
      file = openSync(this.#path, "r");
    } catch {
      // It hasn't begun.
      return 0;
    }
    try {
      const { size } = fstatSync(file);
      // Of a flood only the end counts.
      const from = Math.max(this.#size, size - this.#buffer.length);
      const length = readSync(file, this.#buffer, 0, this.#buffer.length, from);
      this.#size = from + length;
      if (length > 0) this.#hear(this.#decoder.write(this.#buffer.subarray(0, length)));
      return size;
    } finally {
      closeSync(file);
    }
  }

  #hear(text: string): void {
    this.end = (this.end + text).slice(-keptCharacters);
    if (/download|fetching|receiving|retriev/i.test(text)) this.#onPhase?.("downloading");
    if (/installing|upgrading|linking|unpacking|replacing/i.test(text))
      this.#onPhase?.("installing");
  }
}
