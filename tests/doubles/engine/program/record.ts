import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { programFolder } from "./setting.ts";

/** Stands in every text that nobody but the engine's makers should read. Found elsewhere, it is a leak. */
export const privateMark = "ENGINE-PRIVATE-7f3a";

const longestText = 20_000;

/** What the engine saw and did, a JSON line each, in `record.jsonl` beside the program. */
export function note(kind: string, entry: Record<string, unknown>): void {
  const line = JSON.stringify(
    { kind, pid: process.pid, at: Date.now(), ...entry },
    (_key, value) =>
      typeof value === "string" && value.length > longestText
        ? `${value.slice(0, longestText)}… (${value.length} characters)`
        : value,
  );
  // Whole at once and before going on, so that nothing is lost when the process is killed.
  appendFileSync(join(programFolder, "record.jsonl"), `${line}\n`);
}

/** Somebody broke the rules of the wire. The sentence is what the test's failure shows. */
export class Fault extends Error {
  override name = "Fault";
  /** What the wire answers. */
  readonly code: number;

  constructor(message: string, code = -32602) {
    super(message);
    this.code = code;
  }
}

export function noteFault(error: Fault): void {
  note("fault", { text: error.message });
}

/** A refusal that the engine may well give, and nobody's fault. */
export class RpcError extends Error {
  override name = "RpcError";
  readonly code: number;

  constructor(code: number, message = "refused") {
    super(`${privateMark} ${message}`);
    this.code = code;
  }
}
