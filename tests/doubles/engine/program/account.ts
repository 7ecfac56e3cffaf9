import { randomUUID } from "node:crypto";
import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { useCredential, writeCredential } from "./credential.ts";
import { stateFolder } from "./home.ts";
import { playBadLuck } from "./luck/moments.ts";
import { unlucky } from "./luck/waiting.ts";
import { Fault, RpcError } from "./record.ts";
import type { Setting } from "./setting.ts";
import type { Wire } from "./wire.ts";

const isWindows = process.platform === "win32";

/** Nothing but these: no sandbox, no tools, no worker. */
const accountArguments = ["--disable-telemetry", "--log-file", isWindows ? "NUL" : "/dev/null"];

export const isForAccount = (given: readonly string[]) =>
  isDeepStrictEqual(given.slice(1), accountArguments);

/** The home of a Google account, and all that the process may know besides. */
export function checkAccountHome(version: string): string {
  const home = process.env.HOME ?? "";
  const expected: Record<string, string> = {
    PATH: "/usr/bin:/bin:/usr/sbin:/sbin",
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, "AppData/Roaming"),
    LOCALAPPDATA: join(home, "AppData/Local"),
    TMPDIR: join(home, "tmp"),
    ANTIGRAVITY_GEMINI_DIR: join(home, ".gemini"),
    ANTIGRAVITY_APP_DATA_DIR: stateFolder(home),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
  };
  const fromOutside = /^(?:ZUNDRA_LAUNCH|__CF_USER_TEXT_ENCODING|SYSTEMROOT)$/;
  const given = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !fromOutside.test(name)),
  );
  if (!isWindows && !isDeepStrictEqual(given, expected)) {
    throw new Fault(`The environment of an account is ${Object.keys(given).join(", ")}`);
  }
  const isPlace =
    basename(home) === "google-account" &&
    basename(dirname(home)) === version &&
    basename(dirname(dirname(home))) === "zundra-terminal";
  if (!isPlace || realpathSync(process.cwd()) !== home) {
    throw new Fault("An account has its own home, and works there");
  }
  for (const folder of [home, join(home, "tmp"), stateFolder(home)]) {
    const entry = lstatSync(folder, { throwIfNoEntry: false });
    if (!entry?.isDirectory() || (!isWindows && (entry.mode & 0o777) !== 0o700)) {
      throw new Fault(`${folder} is not a private folder`);
    }
  }
  return home;
}

const greeting = {
  protocolVersion: 1,
  clientInfo: { name: "zundra", version: "0.2.9" },
  clientCapabilities: {},
};

export const accountMethods = ["initialize", "authenticate", "session/new", "session/close"];

/** A process that signs a user in with Google, or looks whether that still holds. */
export class AccountSession {
  readonly #home: string;
  readonly #account: Setting["account"];
  readonly #wire: () => Wire;
  #isGreeted = false;
  #sessionId: string | undefined;

  constructor(home: string, { account }: Setting, wire: () => Wire) {
    this.#home = home;
    this.#account = account;
    this.#wire = wire;
  }

  async request(method: string, params: Record<string, unknown>): Promise<unknown> {
    if (this.#isGreeted === (method === "initialize")) throw new Fault(`${method} comes too early`);
    const result = await this.#serve(method, params);
    const sessionId = this.#sessionId ?? randomUUID();
    await playBadLuck(method, { wire: this.#wire(), home: this.#home, sessionId });
    return result;
  }

  #serve(method: string, params: Record<string, unknown>): Promise<object> | object {
    if (method === "initialize") return this.#greet(params);
    if (method === "authenticate") return this.#signIn(params);
    if (method === "session/new") return this.#open(params);
    if (params.sessionId !== this.#sessionId) throw new Fault("Another session is meant");
    return {};
  }

  #greet(params: object): object {
    if (!isDeepStrictEqual(params, greeting)) throw new Fault("An account greets in another way");
    this.#isGreeted = true;
    return {
      protocolVersion: 1,
      agentCapabilities: {},
      authMethods: [{ id: "oauth-personal", name: "Google" }],
    };
  }

  async #signIn(params: object): Promise<object> {
    if (!isDeepStrictEqual(params, { methodId: "oauth-personal" })) {
      throw new Fault("There is only one way to sign in");
    }
    const slow = unlucky("signInSlow");
    if (slow) await sleep(Number(slow.value ?? 60_000));
    if (unlucky("signInRefused")) throw new RpcError(-32000, "the user has refused");
    const other = unlucky("otherAccount");
    const email = other ? `other-${this.#account.email}` : this.#account.email;
    const isExpired = unlucky("expired") !== undefined;
    if (!unlucky("noCredential")) writeCredential(this.#home, email, isExpired ? -1000 : undefined);
    return {};
  }

  #open(params: object): object {
    if (unlucky("signedOut")) throw new RpcError(-32000, "nobody is signed in");
    if (this.#sessionId) throw new Fault("A second session is opened");
    if (!isDeepStrictEqual(params, { cwd: this.#home, mcpServers: [] })) {
      throw new Fault("The session of an account has its home, and no tools");
    }
    useCredential(this.#home);
    this.#sessionId = randomUUID();
    const tier = unlucky("badTier") ? { name: 7 } : this.#account.tier;
    return { sessionId: this.#sessionId, _meta: { antigravity: { tier } } };
  }
}
