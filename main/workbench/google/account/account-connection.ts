import { join } from "node:path";
import { isRecord, textOf } from "@zundra/protocol/values";
import { win32IsolatedRuntimeEnv } from "../../../platform/win32-environment.ts";
import { ZundraAcpConnection } from "../../engine/acp/acp-connection.ts";
import { answerRequest } from "../../engine/turn/engine-requests.ts";
import { googlePlanLabel } from "../google-usage.ts";

const isWindows = process.platform === "win32";
const signInTimeMs = 600_000;

/** The engine, started for nothing but its account: it sees no file of the user's and may ask nothing. */
export class AccountConnection {
  readonly #home: string;
  readonly #connection: ZundraAcpConnection;

  constructor(binary: string, home: string) {
    this.#home = home;
    this.#connection = new ZundraAcpConnection({
      binary,
      args: ["acp", "--disable-telemetry", "--log-file", isWindows ? "NUL" : "/dev/null"],
      cwd: home,
      env: accountEnvironment(home),
      onRequest: (asked) => answerRequest(undefined, asked),
    });
  }

  async greet(): Promise<void> {
    await this.#connection.request("initialize", {
      protocolVersion: 1,
      clientInfo: { name: "zundra", version: "0.2.9" },
      clientCapabilities: {},
    });
  }

  /** The engine itself leads the user through Google's sign-in. */
  async signIn(): Promise<void> {
    const timeoutMs = signInTimeMs;
    await this.#connection.request("authenticate", { methodId: "oauth-personal" }, { timeoutMs });
  }

  /** Proves that the credential is good, and renews it where needed. */
  async openSession(): Promise<{ sessionId: string; tier: string | undefined }> {
    const parameters = { cwd: this.#home, mcpServers: [] };
    const result = await this.#connection.request("session/new", parameters);
    const sessionId = isRecord(result) ? textOf(result.sessionId) : "";
    if (!sessionId) throw new Error("The Zundra engine opened no session for the Google account.");
    return { sessionId, tier: planOf(result) };
  }

  async closeSession(sessionId: string): Promise<void> {
    await this.#connection.request("session/close", { sessionId });
  }

  stop(): Promise<void> {
    return this.#connection.stop();
  }
}

function planOf(result: unknown): string | undefined {
  const meta = isRecord(result) && isRecord(result._meta) ? result._meta.antigravity : undefined;
  const tier = isRecord(meta) ? meta.tier : undefined;
  return googlePlanLabel(isRecord(tier) ? (tier.name ?? tier.displayName ?? tier.id) : tier);
}

/** Built from nothing, so that no variable of the user's changes where the engine signs in. */
function accountEnvironment(home: string): Record<string, string | undefined> {
  const env = {
    PATH: "/usr/bin:/bin:/usr/sbin:/sbin",
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, "AppData/Roaming"),
    LOCALAPPDATA: join(home, "AppData/Local"),
    SYSTEMROOT: process.env.SYSTEMROOT,
    TMPDIR: join(home, "tmp"),
    ANTIGRAVITY_GEMINI_DIR: join(home, ".gemini"),
    ANTIGRAVITY_APP_DATA_DIR: join(home, ".gemini/antigravity-cli"),
    AGY_CLI_DISABLE_AUTO_UPDATE: "true",
  };
  return isWindows ? win32IsolatedRuntimeEnv(home, env) : env;
}
