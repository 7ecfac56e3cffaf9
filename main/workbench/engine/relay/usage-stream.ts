import { Transform, type TransformCallback } from "node:stream";
import { isRecord } from "@zundra/protocol/values";
import { LineSplitter } from "@zundra/system/json-lines";
import { isCount } from "../session/session-facts.ts";

/** What one call of a model has used, or all calls of a turn, those of its helpers too. */
export interface ModelUsage {
  inputTokens: number;
  /** With what the model thought. */
  outputTokens: number;
  cachedInputTokens: number;
  reasoningOutputTokens: number;
  totalTokens: number;
  tokenScope: "whole-tree";
}

/** In bytes: of a line of a stream, or of an answer in one piece. What is longer isn't counted. */
const longestRead = 4 * 1024 * 1024;

/** Lets an answer through as it is, and reads on the way what it has cost. */
export class ZundraAcpUsageStream extends Transform {
  readonly #isStream: boolean;
  readonly #accept: (usage: ModelUsage | undefined) => void;
  readonly #lines = new LineSplitter(longestRead);
  /** An answer in one piece, as far as it has come. */
  #body: Buffer[] = [];
  #length = 0;
  #latest: ModelUsage | undefined;
  #isOversized = false;

  constructor(sse: boolean, accept: (usage: ModelUsage | undefined) => void) {
    super();
    this.#isStream = sse;
    this.#accept = accept;
  }

  override _transform(chunk: Buffer, _encoding: string, done: TransformCallback): void {
    if (!this.#isOversized) this.#observe(chunk);
    done(null, chunk);
  }

  override _flush(done: TransformCallback): void {
    if (this.#isStream && !this.#isOversized) this.#observe(Buffer.from("\n"));
    if (!this.#isStream) this.#read(Buffer.concat(this.#body));
    this.#accept(this.#isOversized ? undefined : this.#latest);
    done();
  }

  #observe(chunk: Buffer): void {
    try {
      if (this.#isStream) this.#readLines(chunk);
      else this.#hold(chunk);
    } catch {
      this.#isOversized = true;
      this.#body = [];
    }
  }

  #readLines(chunk: Buffer): void {
    for (const line of this.#lines.split(chunk)) {
      if (line.subarray(0, 5).toString() === "data:") this.#read(line.subarray(5));
    }
  }

  #hold(chunk: Buffer): void {
    this.#length += chunk.length;
    if (this.#length > longestRead) throw new Error("The answer is too long.");
    this.#body.push(chunk);
  }

  /** The last event that counts has the sum of all before it. */
  #read(text: Buffer): void {
    if (text.includes("usageMetadata")) this.#latest = usageIn(text.toString()) ?? this.#latest;
  }
}

const count = (value: unknown) => (isCount(value) ? value : 0);

function usageIn(text: string): ModelUsage | undefined {
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {
    return undefined;
  }
  const counted = isRecord(answer) && isRecord(answer.usageMetadata) ? answer.usageMetadata : {};
  const { promptTokenCount: input, totalTokenCount: total } = counted;
  if (!isCount(input) || !isCount(total)) return undefined;
  const thinking = count(counted.thoughtsTokenCount);
  return {
    inputTokens: input,
    outputTokens: count(counted.candidatesTokenCount) + thinking,
    cachedInputTokens: count(counted.cachedContentTokenCount),
    reasoningOutputTokens: thinking,
    totalTokens: total,
    tokenScope: "whole-tree",
  };
}

export function sumOfUsage(calls: readonly ModelUsage[]): ModelUsage | undefined {
  const [first, ...others] = calls;
  if (!first) return undefined;
  return others.reduce(
    (sum, call) => ({
      inputTokens: sum.inputTokens + call.inputTokens,
      outputTokens: sum.outputTokens + call.outputTokens,
      cachedInputTokens: sum.cachedInputTokens + call.cachedInputTokens,
      reasoningOutputTokens: sum.reasoningOutputTokens + call.reasoningOutputTokens,
      totalTokens: sum.totalTokens + call.totalTokens,
      tokenScope: sum.tokenScope,
    }),
    first,
  );
}
