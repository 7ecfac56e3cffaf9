import { readJsonLines } from "@zundra/system/json-lines";
import { settlesWithin } from "@zundra/system/limits";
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

  constructor({ path, args, cwd, env }: ClaudeStart, onNews: (news: ClaudeNews) => void) {
    this.#program = launch(path, args, { cwd, env });
    // It can hold prompts and keys: nobody keeps it.
    this.#program.stderr.resume();
    this.ended = this.#listen(onNews);
  }

  say(message: string | object): void {
    const text = typeof message === "string" ? message : `${JSON.stringify(message)}\n`;
    if (this.#program.stdin.writable) this.#program.stdin.write(text);
  }

  ask(id: string, request: object): void {
    this.say({ type: "control_request", request_id: id, request });
  }

  reply(id: string, reply: ClaudeReply): void {
    const subtype = "error" in reply ? "error" : "success";
    this.say({ type: "control_response", response: { subtype, request_id: id, ...reply } });
  }

  /** The tool finishes what it does, and ends. */
  closeInput(): void {
    this.#program.stdin.end();
  }

  /** Ends it with all that it started. Fails when something is left. */
  stop(): Promise<void> {
    return this.#program.stop();
  }

  async #listen(onNews: (news: ClaudeNews) => void): Promise<ClaudeEnd> {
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
    const isOver = !error && (await settlesWithin(program.exited, silenceMs));
    if (!isOver) await program.stop().catch(() => {});
    const { code, error: startError } = await program.exited;
    await program.ended.catch(() => {});
    if (startError) error = "Claude Code could not be started.";
    return { code, ...(error !== undefined && { error }) };
  }
}

/** Why the tool's work failed, in its own words where it has any. */
export function resultError(result: ClaudeResult | undefined, code: number | null): string {
  const { errors = [], text, subtype } = result ?? {};
  if (errors.length > 0) return withoutStatus(errors.join("; "));
  if (text) return withoutStatus(text);
  if (subtype && subtype !== "success") return `Claude Code: ${subtype}`;
  return `Claude Code exited before completing the turn${code === null ? "" : ` (exit ${code})`}.`;
}

/** The gateway's texts begin with what pages know them by; the tool puts a status in front. */
const withoutStatus = (text: string) => text.replace(/^API Error: \d+ (?=\[zundra:)/, "");
