import { randomBytes } from "node:crypto";
import { lstatSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { GoogleUsageRecord } from "@zundra/protocol/records/google-account";
import { isRecord, textOf } from "@zundra/protocol/values";
import { CancelledError, withLimits } from "@zundra/system/limits";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type { EngineHost, EngineProgram } from "../../engine/host.ts";
import type {
  TerminalEvent,
  ZundraTerminalRuntime,
} from "../../engine/terminal/terminal-runtime.ts";
import type { ZundraGoogleAccount } from "../account/google-account.ts";
import { isGoogleUsageStale } from "../google-usage.ts";
import { googleAccountUsage } from "./quotas.ts";
import { consoleSize, ServiceConsole } from "./service-console.ts";
import client from "./status-client.ts?script";

export interface AccountUsageOptions {
  account: ZundraGoogleAccount;
  terminal: ZundraTerminalRuntime;
  engine: Pick<EngineHost, "resolve">;
}

/** No window has such a number. */
const owner = -1001;
const timing = { deadline: 30_000, poll: 150, tierAlone: 4000 };
const largestStatus = 131_071;
const statusFile = ".zundra-provider-status.json";
const cancelled = () => new CancelledError("Usage refresh cancelled.");

interface Query {
  controller: AbortController;
  result: Promise<GoogleUsageRecord>;
}

/** Whose usage is asked for. */
interface Owner {
  id: string;
  email: string;
}

/**
 * Tells what is left of the user's AI plan. Only the engine's own interface knows, so it is started in a terminal in
 * which no model can be asked, and reports to a small program of ours.
 */
export class AccountUsage {
  readonly #options: AccountUsageOptions;
  #query: Query | undefined;

  constructor(options: AccountUsageOptions) {
    this.#options = options;
  }

  async read({ force = false } = {}): Promise<GoogleUsageRecord> {
    const { account } = this.#options;
    const { connected, email } = account.snapshot();
    const id = account.identity();
    const known = connected && id ? account.readCachedUsage(id, email) : undefined;
    if (!force && known && !isGoogleUsageStale(known)) return known;
    this.#query ??= this.#begin(force);
    return this.#query.result;
  }

  /** Ends what is under way, also while it waits for a sign-in that takes as long as the user does. */
  async stop(): Promise<void> {
    const query = this.#query;
    query?.controller.abort(cancelled());
    await this.#options.terminal.stopOwner(owner);
    await query?.result.catch(() => undefined);
  }

  #begin(force: boolean): Query {
    const controller = new AbortController();
    const query: Query = {
      controller,
      result: this.#ask(force, controller.signal).finally(() => {
        if (this.#query === query) this.#query = undefined;
      }),
    };
    return query;
  }

  async #ask(force: boolean, signal: AbortSignal): Promise<GoogleUsageRecord> {
    const { account, engine } = this.#options;
    const state = await withLimits({ signal }, () => account.inspect());
    const id = account.identity();
    if (!state.connected || !id || !state.email) {
      throw new Error("Connect your Google account to view its usage.");
    }
    const { email } = state;
    if (!force) {
      const known = () => {
        const usage = account.snapshot().usage ?? account.readCachedUsage(id, email);
        return isGoogleUsageStale(usage) ? undefined : usage;
      };
      let usage = known();
      if (!usage) await withLimits({ signal }, () => account.waitForHydration());
      usage ??= known();
      if (usage) return usage;
    }
    const program = await withLimits({ signal }, () => engine.resolve());
    if (!program) throw new Error("Set up Zundra before refreshing usage.");
    if (account.identity() !== id) throw cancelled();
    const session = new StatusSession(this.#options, program, { id, email });
    const usage = await session.read(signal);
    account.recordUsage(id, email, usage);
    account.noteTier(id, usage.tier);
    return usage;
  }
}

/** One look at the engine's status line. */
class StatusSession {
  readonly #options: AccountUsageOptions;
  readonly #account: Owner;
  readonly #folder: string;
  readonly #cwd: string;
  readonly #nonce = randomBytes(32).toString("hex");
  readonly #console = new ServiceConsole((keys) => this.#type(keys));
  #id: string | undefined;
  #hasEnded = false;

  constructor(options: AccountUsageOptions, { version }: EngineProgram, account: Owner) {
    this.#options = options;
    this.#account = account;
    const place = ["runtime", "zundra", "services", version, profileOf(account)];
    try {
      this.#folder = privateRuntimeDirectory(options.account.root, place);
      this.#cwd = privateRuntimeDirectory(this.#folder, ["workspace"]);
    } catch (error) {
      throw new Error("Google usage could not be refreshed.", { cause: error });
    }
  }

  async read(signal: AbortSignal): Promise<GoogleUsageRecord> {
    const { terminal, account } = this.#options;
    const status = join(this.#folder, statusFile);
    const script = join(this.#folder, `.zundra-status-${randomBytes(8).toString("hex")}.cjs`);
    removeOwn(status);
    writeFileSync(script, client, { flag: "wx", mode: 0o600 });
    terminal.on("event", this.#hear);
    try {
      const { id } = await terminal.start(owner, {
        source: "google-account",
        profileKey: profileOf(this.#account),
        cwd: this.#cwd,
        permission: "ask",
        initialPrompt: "/usage",
        readOnly: true,
        prepareProfile: (home, version) =>
          account.prepareSession(home, this.#account.id, version, true),
        statusCommand: [process.execPath, script, status, this.#nonce].map(quoted).join(" "),
      });
      this.#id = id;
      terminal.resize(owner, id, consoleSize.cols, consoleSize.rows);
      return await this.#poll(status, signal);
    } finally {
      if (this.#id !== undefined) await terminal.stop(owner, this.#id).catch(() => undefined);
      terminal.off("event", this.#hear);
      this.#console.dispose();
      removeOwn(status);
      removeOwn(script, client);
    }
  }

  /** The plan comes first, and its quotas may follow. */
  async #poll(path: string, signal: AbortSignal): Promise<GoogleUsageRecord> {
    const startedAt = performance.now();
    let plan: { usage: GoogleUsageRecord; until: number } | undefined;
    while (!this.#hasEnded && performance.now() - startedAt < timing.deadline) {
      if (signal.aborted) throw signal.reason as Error;
      this.#console.advanceSetup();
      const usage = this.#read(path);
      if (usage && usage.quotas.length > 0) return usage;
      if (usage?.tier) {
        plan = { usage, until: plan?.until ?? performance.now() + timing.tierAlone };
      }
      if (plan && performance.now() >= plan.until) break;
      await sleep(timing.poll);
    }
    signal.throwIfAborted();
    if (plan && this.#isCurrent) return plan.usage;
    throw new Error("Google usage is unavailable right now. Your account connection is unchanged.");
  }

  get #isCurrent(): boolean {
    return this.#options.account.identity() === this.#account.id;
  }

  /** Nothing for a status of another time or another account. */
  #read(path: string): GoogleUsageRecord | undefined {
    const entry = lstatSync(path, { throwIfNoEntry: false });
    if (!entry?.isFile() || entry.nlink !== 1 || entry.size > largestStatus) return undefined;
    try {
      const status: unknown = JSON.parse(readFileSync(path, "utf8"));
      if (!isRecord(status) || status.nonce !== this.#nonce || !this.#isCurrent) return undefined;
      const isOwn = textOf(status.email).toLowerCase() === this.#account.email.toLowerCase();
      return isOwn ? googleAccountUsage(status) : undefined;
    } catch {
      return undefined;
    }
  }

  #type(keys: string): void {
    if (this.#id === undefined || this.#hasEnded) return;
    try {
      this.#options.terminal.write(owner, this.#id, keys);
    } catch {
      // It has ended just now.
    }
  }

  readonly #hear = (event: TerminalEvent): void => {
    if (event.owner !== owner) return;
    this.#id ??= event.id;
    if (event.type === "exit") {
      this.#hasEnded = true;
      return;
    }
    const output = Buffer.from(event.data, "base64");
    void this.#console.feed(output).then(() => {
      if (this.#hasEnded) return undefined;
      return this.#options.terminal.acknowledge(owner, event.id, output.length);
    }, ignored);
  };
}

const ignored = () => undefined;

const profileOf = ({ id }: Owner) => `usage-${id}`;

/** One word of a shell's command. */
const quoted = (word: string) => `'${word.replaceAll("'", String.raw`'\''`)}'`;

/** With a text: only as long as the file holds nothing else. */
function removeOwn(path: string, text?: string): void {
  const entry = lstatSync(path, { throwIfNoEntry: false });
  if (!entry?.isFile() || entry.nlink !== 1) return;
  if (text === undefined || readFileSync(path, "utf8") === text) rmSync(path);
}
