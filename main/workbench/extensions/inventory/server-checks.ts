import type { ToolServerStatus } from "@zundra/protocol/records/extensions";
import { isRecord, recordsIn, textOf, textStart } from "@zundra/protocol/values";
import { settlesWithin } from "@zundra/system/limits";

/** How long a list waits for servers that nobody has asked yet. */
const usualWaitMs = 350;
/** Each is started for its answer. */
const mostAtOnce = 6;

/** Nobody is there who could ask. */
export class NobodyAsksError extends Error {
  override name = "NobodyAsksError";
}

export interface CheckedServer {
  name: string;
  /** Another one means that what was answered holds no more. */
  state: string;
}

interface Check {
  state: string;
  /** Settles with the answer, or when it has been waited for long enough. */
  asking?: Promise<unknown>;
  /** Absent while nobody has answered. */
  status?: ToolServerStatus;
}

/**
 * What the tool servers last said of themselves. An agent has to start a server to ask it, so each is asked
 * once, and again only when it has changed or when the user wants to know.
 */
export class ServerChecks {
  readonly #askServer: (name: string) => Promise<unknown>;
  readonly #onLateAnswer: () => void;
  readonly #waitMs: number;
  readonly #checks = new Map<string, Check>();
  readonly #waiting: (() => void)[] = [];
  #asked = 0;
  #watchers = 0;

  constructor(
    askServer: (name: string) => Promise<unknown>,
    onLateAnswer: () => void,
    waitMs = usualWaitMs,
  ) {
    this.#askServer = askServer;
    this.#onLateAnswer = onLateAnswer;
    this.#waitMs = waitMs;
  }

  /** Settles when all have answered, or a moment later; `onLateAnswer` then tells of each. */
  async ask(servers: readonly CheckedServer[], { again }: { again: boolean }): Promise<void> {
    // Who asks second waits for the same answer, since the first one's list may be out of date by then.
    const open = servers.flatMap((server) => {
      const check = this.#check(server);
      if (check && !check.status) return check.asking ?? [];
      return !check || (again && check.status?.hasFailed) ? this.#begin(server) : [];
    });
    if (open.length === 0) return;
    this.#watchers += 1;
    await Promise.all(open);
    this.#watchers -= 1;
  }

  statusOf(server: CheckedServer): ToolServerStatus | undefined {
    return this.#check(server)?.status;
  }

  #check({ name, state }: CheckedServer): Check | undefined {
    const check = this.#checks.get(name);
    return check?.state === state ? check : undefined;
  }

  #begin({ name, state }: CheckedServer): Promise<unknown> {
    const check: Check = { state };
    this.#checks.set(name, check);
    check.asking = settlesWithin(this.#ask(name, check), this.#waitMs);
    return check.asking;
  }

  async #ask(name: string, check: Check): Promise<void> {
    if (this.#asked >= mostAtOnce) {
      await new Promise<void>((resolve) => {
        this.#waiting.push(resolve);
      });
    }
    this.#asked += 1;
    try {
      check.status = statusIn(await this.#askServer(name), name);
    } catch (error) {
      if (error instanceof NobodyAsksError) {
        if (this.#checks.get(name) === check) this.#checks.delete(name);
        return;
      }
      check.status = { name, hasFailed: true, ...problemIn(error) };
    } finally {
      this.#asked -= 1;
      this.#waiting.shift()?.();
    }
    if (this.#watchers === 0) this.#onLateAnswer();
  }
}

const longestProblem = 300;

/** Whoever has given a wrong command finds the mistake by it. */
function problemIn(error: unknown): Pick<ToolServerStatus, "problem"> {
  const words = error instanceof Error ? error.message : textOf(error);
  const problem = textStart(words.replace(/\s+/g, " ").trim(), longestProblem);
  return problem ? { problem } : {};
}

/** Pages need to know of tools only that they are there. */
function statusIn(answer: unknown, name: string): ToolServerStatus {
  const status = recordsIn(isRecord(answer) ? answer.data : []).find(
    (entry) => entry.name === name,
  );
  if (!status) return { name, hasFailed: true };
  const tools = Object.keys(isRecord(status.tools) ? status.tools : {});
  return {
    name,
    tools: Object.fromEntries(tools.map((tool) => [tool, true])),
    authStatus: textOf(status.authStatus),
    ...(status.toolsError && status.authStatus !== "notLoggedIn"
      ? { hasFailed: true, ...problemIn(status.toolsError) }
      : {}),
  };
}
