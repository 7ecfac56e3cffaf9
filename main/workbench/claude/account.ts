import type { AgentModel } from "@zundra/protocol/records/agents";
import { type Clock, systemClock } from "@zundra/system/clock";
import { CancelledError } from "@zundra/system/limits";
import { run } from "@zundra/system/run";
import type { ClaudeAccount } from "./claude-agent.ts";
import { initializeId } from "./claude-news.ts";
import { ClaudeProcess } from "./claude-process.ts";
import type { ClaudeLauncher } from "./launcher.ts";
import { NATIVE_CLAUDE_MODELS, readModels } from "./native-models.ts";
import { type SignIn, signIn } from "./sign-in.ts";

const statusMs = 5_000;
const discoveryMs = 15_000;
/** How long a list of models is believed. */
const freshMs = 300_000;

const discoveryArguments = [
  "--print",
  "--input-format=stream-json",
  "--output-format=stream-json",
  "--verbose",
  "--setting-sources=",
  "--strict-mcp-config",
  '--mcp-config={"mcpServers":{}}',
  "--tools",
  "",
  "--no-session-persistence",
];

/** The user's own account with the maker of Claude Code, as the tool knows it. */
export class ClaudeOwnAccount {
  readonly #launcher: ClaudeLauncher;
  readonly #clock: Clock;
  #status: Promise<ClaudeAccount | undefined> | undefined;
  #models: { list: readonly AgentModel[]; readAt: number } | undefined;
  #reading: Promise<readonly AgentModel[]> | undefined;
  readonly #readers = new Set<ClaudeProcess>();
  /** Raised when a sign-in begins or is given up: an earlier one then says nothing more. */
  #signIns = 0;
  #signIn: SignIn | undefined;
  #stops = 0;

  constructor(launcher: ClaudeLauncher, clock: Clock = systemClock) {
    this.#launcher = launcher;
    this.#clock = clock;
  }

  /** Kept until somebody signs in. */
  async status(): Promise<ClaudeAccount> {
    const asked = (this.#status ??= this.#ask());
    const account = await asked;
    // A tool that gave no answer may give one next time.
    if (!account && this.#status === asked) this.#status = undefined;
    return account ?? { signedIn: false };
  }

  /** At once: those of the last reading, and what is known without an account. */
  get knownModels(): readonly AgentModel[] {
    const list = this.#models?.list ?? [];
    const isNew = ({ id }: AgentModel) => !list.some((model) => model.id === id);
    return [...list, ...NATIVE_CLAUDE_MODELS.filter(isNew)];
  }

  /** What the account may use; nothing when nobody is signed in. */
  async models(refresh = false): Promise<readonly AgentModel[]> {
    const known = this.#models;
    if (!refresh && known && this.#clock.now() - known.readAt < freshMs) return known.list;
    if (refresh) this.#status = undefined;
    this.#reading ??= this.#readModels().finally(() => {
      this.#reading = undefined;
    });
    return this.#reading;
  }

  /** Gives the address at which the user signs in; `onEnd` then hears whether it succeeded. */
  async connect(onEnd: (succeeded: boolean) => void): Promise<{ authUrl: string }> {
    const turn = (this.#signIns += 1);
    const checkStillWanted = () => {
      if (turn !== this.#signIns) throw new Error("Claude sign-in preparation stopped.");
    };
    const claude = await this.#launcher.open();
    checkStillWanted();
    await this.#signIn?.stop();
    const { config, user } = claude.folders;
    const start = await this.#launcher.start(claude, ["auth", "login", "--claudeai"], user);
    checkStillWanted();
    const attempt = (this.#signIn = signIn(start, config, this.#clock));
    const authUrl = await attempt.address;
    const finish = async () => {
      const succeeded = await attempt.ended;
      if (this.#signIn === attempt) this.#signIn = undefined;
      if (turn !== this.#signIns) return;
      this.forget();
      onEnd(succeeded);
    };
    void finish();
    return { authUrl };
  }

  async cancelConnection(): Promise<void> {
    this.#signIns += 1;
    await this.#signIn?.stop();
    this.#signIn = undefined;
  }

  /** It may be another, or none. */
  forget(): void {
    this.#status = undefined;
    this.#models = undefined;
  }

  async stop(): Promise<void> {
    this.#stops += 1;
    await this.cancelConnection();
    await Promise.all([...this.#readers].map((reader) => reader.stop()));
    await this.#reading?.catch(() => {});
  }

  async #ask(): Promise<ClaudeAccount | undefined> {
    try {
      const claude = await this.#launcher.open();
      const question = ["auth", "status", "--json"];
      const start = await this.#launcher.start(claude, question, claude.folders.user);
      const { cwd, env } = start;
      const limits = { timeoutMs: statusMs, maximumBytes: 1024 * 1024 };
      const { stdout } = await run(start.path, start.args, { cwd, env, ...limits });
      const { loggedIn, authMethod } = JSON.parse(stdout.toString()) as Record<string, unknown>;
      return {
        signedIn: loggedIn === true,
        ...(typeof authMethod === "string" && { authMethod }),
      };
    } catch {
      return undefined;
    }
  }

  async #readModels(): Promise<readonly AgentModel[]> {
    const stops = this.#stops;
    const checkStillWanted = () => {
      if (stops !== this.#stops) throw new CancelledError("Claude model discovery was cancelled.");
    };
    if (!(await this.status()).signedIn) return [];
    const claude = await this.#launcher.open();
    const start = await this.#launcher.start(claude, discoveryArguments, claude.folders.config);
    checkStillWanted();
    let list: readonly AgentModel[] | undefined;
    let isLate = false;
    const reader: ClaudeProcess = new ClaudeProcess(start, (news) => {
      if (news.type !== "initialized") return;
      list = readModels(news.answer);
      void reader.stop().catch(() => {});
    });
    this.#readers.add(reader);
    const disarm = this.#clock.after(discoveryMs, () => {
      isLate = true;
      void reader.stop().catch(() => {});
    });
    reader.ask(initializeId, { subtype: "initialize", hooks: null });
    await reader.ended;
    disarm();
    this.#readers.delete(reader);
    checkStillWanted();
    if (isLate) {
      throw new Error(
        "Claude model discovery timed out. Refresh your account connection to retry.",
      );
    }
    if (!list) throw new Error("Claude did not return an account model catalog.");
    this.#models = list.length > 0 ? { list, readAt: this.#clock.now() } : undefined;
    return list;
  }
}
