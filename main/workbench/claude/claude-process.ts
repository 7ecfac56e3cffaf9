import { unwrapFailure } from "@zundra/gateway/gateways/gateway-failure";
import { type Clock, systemClock } from "@zundra/system/clock";
import { readJsonLines } from "@zundra/system/json-lines";
import { launch, type OwnedProcess } from "@zundra/system/owned-process";
import type { Environment } from "../../network/child-network-env.ts";
import { type ClaudeNews, type ClaudeResult, readClaudeNews } from "./claude-news.ts";
import type { ClaudeReply } from "./questions.ts";

export interface ClaudeStart {
  path: string;
  args: readonly string[];
  cwd: string;
  env: Environment;
}

export interface ClaudeEnd {
  code: number | null;
  /** Why it could do nothing, in a sentence. */
  error?: string;
}

/** A tool's answer comes in one line with all its pictures. */
const longestLine = 128 * 1024 * 1024;
/** How long the tool may live on when it says nothing more. */
const silenceMs = 2_000;

/** A Claude Code while it runs, which speaks in lines of JSON. */
export class ClaudeProcess {
  /** It has ended, with all that it started, and everything that it said was heard. */
  readonly ended: Promise<ClaudeEnd>;
  readonly #program: OwnedProcess;

  constructor(
    { path, args, cwd, env }: ClaudeStart,
    onNews: (news: ClaudeNews) => void,
    clock: Clock = systemClock,
  ) {
    this.#program = launch(path, args, { cwd, env });
    // It can hold prompts and keys: nobody keeps it.
    this.#program.stderr.resume();
    this.ended = this.#listen(onNews, clock);
  }

  /** Whether there is still somebody to hear it. */
  say(message: string | object): boolean {
    const text = typeof message === "string" ? message : `${JSON.stringify(message)}\n`;
    const { stdin } = this.#program;
    if (!stdin.writable) return false;
    stdin.write(text);
    return true;
  }

  ask(id: string, request: object): void {
    this.say({ type: "control_request", request_id: id, request });
  }

  reply(id: string, reply: ClaudeReply): boolean {
    const subtype = "error" in reply ? "error" : "success";
    return this.say({ type: "control_response", response: { subtype, request_id: id, ...reply } });
  }

  /** The tool finishes what it does, and ends. */
  closeInput(): void {
    this.#program.stdin.end();
  }

  /** Ends it with all that it started. Fails when something is left. */
  stop(): Promise<void> {
    return this.#program.stop();
  }

  async #listen(onNews: (news: ClaudeNews) => void, clock: Clock): Promise<ClaudeEnd> {
    const program = this.#program;
    let error: string | undefined;
    try {
      await readJsonLines(program.stdout, {
        maximumBytes: longestLine,
        onValue: (value) => {
          const news = readClaudeNews(value);
          if (news) onNews(news);
        },
        onOther: (line) => {
          if (line.trimStart().startsWith("{")) throw new Error("Half a message.");
        },
      });
    } catch {
      error = "Claude Code sent an invalid protocol message.";
    }
    const stop = () => void program.stop().catch(() => {});
    if (error) stop();
    const disarm = clock.after(silenceMs, stop);
    const { code, error: startError } = await program.exited;
    disarm();
    await program.ended.catch(() => {});
    // Had it ended in order, its commands would have, too.
    if (code !== 0 && !startError) await program.stop().catch(() => {});
    if (startError) error = "Claude Code could not be started.";
    return { code, ...(error !== undefined && { error }) };
  }
}

export const signedOut = "Sign in to your Claude account in Settings, then send the message again.";

/** Why the tool's work failed, in its own words where it has any that help. */
export function resultError(result: ClaudeResult | undefined, code: number | null): string {
  const { errors = [], text, subtype } = result ?? {};
  const words = errors.join("; ") || text;
  if (words) {
    // There is no such command here.
    if (/run \/login/.test(words)) return signedOut;
    return unwrapFailure(words);
  }
  if (subtype && subtype !== "success") return `Claude Code: ${subtype}`;
  return `Claude Code exited before completing the turn${code === null ? "" : ` (exit ${code})`}.`;
}
