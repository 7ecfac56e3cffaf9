import { randomUUID } from "node:crypto";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import { type Clock, systemClock } from "@zundra/system/clock";
import { launch, type OwnedProcess, type ProcessEnd } from "@zundra/system/owned-process";
import type { ClaudeStart } from "./claude-process.ts";

export interface SignIn {
  /** Where the user goes on. Fails with a sentence when the tool names no place. */
  address: Promise<string>;
  /** Whether the user has signed in. */
  ended: Promise<boolean>;
  stop: () => Promise<void>;
}

const lookEveryMs = 80;
const patienceMs = 15_000;
/** The first address that the tool prints leads to a code that nobody could enter; the browser gets the right one. */
const browserMs = 2_000;

/** Lets the tool sign somebody in. `config` is the folder of its settings. */
export function signIn(start: ClaudeStart, config: string, clock: Clock = systemClock): SignIn {
  const browser = new AddressCatcher(config);
  const env = { ...start.env, BROWSER: browser.script };
  const tool = launch(start.path, start.args, { cwd: start.cwd, env });
  tool.stdin.end();
  tool.stderr.resume();
  return {
    address: findAddress(tool, browser, clock).finally(() => browser.remove()),
    ended: tool.ended.then(
      ({ code }) => code === 0,
      () => false,
    ),
    stop: () => tool.stop(),
  };
}

async function findAddress(
  tool: OwnedProcess,
  browser: AddressCatcher,
  clock: Clock,
): Promise<string> {
  let output = "";
  tool.stdout.on("data", (piece: Buffer) => (output = (output + piece.toString()).slice(-20_000)));
  let end: ProcessEnd | undefined;
  const exited = tool.exited.then((how) => (end = how));
  const begun = clock.now();
  let printedAt: number | undefined;
  while (clock.now() - begun < patienceMs) {
    const printed = addressIn(output);
    if (printed) printedAt ??= clock.now();
    const isLate = end ?? (printedAt !== undefined && clock.now() - printedAt >= browserMs);
    const found = browser.address ?? (isLate ? printed : undefined);
    if (found) return found;
    if (end) throw end.error ?? new Error(`Claude Code sign-in exited ${withoutAddress(end)}`);
    const pause = new Promise<void>((resolve) => void clock.after(lookEveryMs, resolve));
    await Promise.race([exited, pause]);
  }
  await tool.stop();
  throw new Error("Claude Code sign-in timed out before returning a sign-in URL.");
}

const withoutAddress = ({ code }: ProcessEnd) =>
  `before returning a sign-in URL${code === null ? "" : ` (exit ${code})`}.`;

/** Stands in for the browser that the tool would open, and keeps the address that it is given. */
class AddressCatcher {
  readonly script: string;
  readonly #file: string;

  constructor(folder: string) {
    const id = randomUUID();
    const isWindows = process.platform === "win32";
    const name = `oauth-url-${id}.txt`;
    this.#file = join(folder, name);
    this.script = join(folder, `oauth-browser-${id}${isWindows ? ".cmd" : ""}`);
    // Windows reads such a file in an old code page, which has no "ü" where ours is: it finds the folder by itself.
    const text = isWindows
      ? `@echo off\r\nsetlocal DisableDelayedExpansion\r\n>"%~dp0${name}" echo %1\r\n`
      : `#!/bin/sh\numask 077\n[ -n "$1" ] && printf '%s' "$1" > '${this.#file.replaceAll("'", `'\\''`)}'\n`;
    writeFileSync(this.script, text, { mode: 0o700, flag: "wx" });
  }

  get address(): string | undefined {
    try {
      const text = readFileSync(this.#file, "utf8").trim().replaceAll('"', "");
      return text.startsWith("https://") ? text : undefined;
    } catch {
      return undefined;
    }
  }

  remove(): void {
    for (const path of [this.#file, this.script]) rmSync(path, { force: true });
  }
}

/** The first address of the maker's own in what the tool has printed. */
function addressIn(output: string): string | undefined {
  // One that nothing follows may still be on its way.
  return output.match(/https:\/\/[^\s"'<>]+(?=[\s"'<>])/gi)?.find(isSignIn);
}

const isSignIn = (address: string) =>
  URL.canParse(address) && settings.agents.claudeSignInHosts.includes(new URL(address).hostname);
