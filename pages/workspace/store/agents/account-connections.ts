import type { Translate } from "@zundra/localization/strings";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { forUser } from "@zundra/protocol/user-error";
import { agentEntry } from "../../facts/models/gemini-access.ts";
import type { Notices } from "../notices.ts";
import type { AccountConnection, WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";
import type { RuntimePreparations } from "./runtime-preparations.ts";

/** An agent that has an account of its own. */
export type AccountAgent = "codex" | "claude";

interface Job {
  isCancelled: boolean;
  done: Promise<void>;
}

export interface AccountConnectionsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "friendlyError">;
  preparations: RuntimePreparations;
}

/** Signs in to the agents' own accounts, and shows how that goes. */
export class AccountConnections {
  readonly #options: AccountConnectionsOptions;
  readonly #jobs = new Map<AccountAgent, Job>();

  constructor(options: AccountConnectionsOptions) {
    this.#options = options;
    // Who has signed in elsewhere has signed in.
    options.state.addRule({ settle: signedInMeanwhile });
  }

  /** With `inline`, whoever asked shows how it goes. */
  readonly connectNativeAccount = (
    agent: AccountAgent,
    { inline = false }: { inline?: boolean } = {},
  ): Promise<void> => {
    const running = this.#jobs.get(agent);
    if (running) return running.done;
    const { api, state } = this.#options;
    const isSigningIn = state.getSnapshot().accountConnections[agent]?.phase === "signing-in";
    if (!api?.account?.connect || isSigningIn) return Promise.resolve();
    const job: Job = { isCancelled: false, done: Promise.resolve() };
    this.#jobs.set(agent, job);
    job.done = this.#connect(agent, job, inline).finally(() => this.#forget(agent, job));
    return job.done;
  };

  readonly cancelAccountConnection = async (agent: AccountAgent): Promise<void> => {
    const { api, state, preparations } = this.#options;
    const isSameAccount = state.noteAccount();
    const job = this.#jobs.get(agent);
    if (job) job.isCancelled = true;
    try {
      await Promise.all([preparations.cancelPreparation(agent), api?.account?.cancel?.(agent)]);
    } finally {
      if (job) this.#forget(agent, job);
      if (isSameAccount()) this.#show(agent, { phase: "cancelled" });
    }
  };

  readonly accountUpdated = ({
    agent,
    loginResult,
  }: Extract<WorkbenchEvent, { type: "account-updated" }>): void => {
    const { state, translate } = this.#options;
    if (!agent || !loginResult) return;
    if (state.getSnapshot().accountConnections[agent]?.phase !== "signing-in") return;
    const error = translate("accountConnect.loginFailed");
    this.#show(
      agent,
      loginResult === "succeeded" ? { phase: "connected" } : { phase: "failed", error },
    );
  };

  forgetAccount(): void {
    for (const [agent, job] of this.#jobs) {
      job.isCancelled = true;
      this.#options.api?.account?.cancel?.(agent).catch(() => undefined);
    }
    this.#jobs.clear();
  }

  async #connect(agent: AccountAgent, job: Job, inline: boolean): Promise<void> {
    const { state, notices } = this.#options;
    const isSameAccount = state.noteAccount();
    const isWanted = () => isSameAccount() && !job.isCancelled;
    const { notice } = state.getSnapshot();
    try {
      this.#show(agent, { phase: "checking" });
      await this.#prepare(agent);
      if (!isWanted()) return;
      if (isSignedIn(state.getSnapshot(), agent)) this.#show(agent, { phase: "connected" });
      else await this.#signIn(agent, isWanted);
      const isOpen = state.getSnapshot().accountConnections[agent]?.browserOpened;
      const isSilent = inline || state.getSnapshot().notice !== notice;
      if (isWanted() && isOpen && !isSilent) this.#tellToSignIn(agent);
    } catch (error) {
      if (isWanted()) {
        this.#show(agent, { phase: "failed", error: notices.friendlyError(error) });
      }
    }
  }

  /** Rejects with a text for the user when the agent's program can't be made ready. */
  async #prepare(agent: AccountAgent): Promise<void> {
    const { api, state, translate, preparations } = this.#options;
    const { ready } = agentEntry(state.getSnapshot().settings, agent) ?? {};
    if (ready || !api?.agents?.prepare) return;
    this.#show(agent, { phase: "preparing" });
    if (await preparations.prepareAgent(agent)) return;
    const { error } = state.getSnapshot().runtimePreparationDetails[agent] ?? {};
    throw forUser(error ?? translate("runtime.failed"));
  }

  async #signIn(agent: AccountAgent, isWanted: () => boolean): Promise<void> {
    const { api, state } = this.#options;
    this.#show(agent, { phase: "signing-in", browserOpened: false });
    await api?.account?.connect?.(agent);
    const { phase } = state.getSnapshot().accountConnections[agent] ?? {};
    if (isWanted() && phase === "signing-in") {
      this.#show(agent, { phase: "signing-in", browserOpened: true });
    }
  }

  #tellToSignIn(agent: AccountAgent): void {
    const { state, translate } = this.#options;
    const isCodex = agent === "codex";
    const message = translate(isCodex ? "notice.codexSignInBrowser" : "notice.signInBrowser");
    const notice = { message, error: false, ...(isCodex && { kind: "codex-sign-in" }) };
    state.commit({ notice });
  }

  #forget(agent: AccountAgent, job: Job): void {
    if (this.#jobs.get(agent) === job) this.#jobs.delete(agent);
  }

  #show(agent: AccountAgent, connection: AccountConnection): void {
    const { state } = this.#options;
    const { accountConnections } = state.getSnapshot();
    state.commit({ accountConnections: { ...accountConnections, [agent]: connection } });
  }
}

export function isSignedIn({ settings }: WorkspaceSnapshot, agent: AccountAgent): boolean {
  const isListed = agentEntry(settings, agent)?.signedIn === true;
  return isListed || (agent === "codex" && settings.codexInferenceAvailable === true);
}

function signedInMeanwhile(
  next: WorkspaceSnapshot,
  before: WorkspaceSnapshot,
): SnapshotPatch | undefined {
  const { settings, accountConnections, notice } = next;
  const isNews = settings !== before.settings || accountConnections !== before.accountConnections;
  if (!isNews) return undefined;
  const waiting = (["codex", "claude"] as const).filter(
    (agent) => accountConnections[agent]?.phase === "signing-in" && isSignedIn(next, agent),
  );
  const isToldToSignIn = notice?.kind === "codex-sign-in" && isSignedIn(next, "codex");
  const connected = waiting.map((agent) => [agent, { phase: "connected" }]);
  return {
    ...(waiting.length > 0 && {
      accountConnections: { ...accountConnections, ...Object.fromEntries(connected) },
    }),
    ...(isToldToSignIn && { notice: null }),
  };
}
