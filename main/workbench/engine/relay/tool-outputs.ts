import { fileURLToPath } from "node:url";
import { isRecord, recordsIn } from "@zundra/protocol/values";
import { readRecordedOutput, zundraToolOutput } from "../home/recorded-output.ts";

/** Whose outputs may be read: the chat's own agent, and its helpers. */
export interface ToolOutputContext {
  home: string;
  conversationIds: readonly string[];
}

export interface RequestBudget {
  /** What the model can still read, in tokens. */
  inputTokens: number;
  /** The largest body. */
  maxBytes: number;
  /** Asked before a file is read; false when there is no room for it. */
  reserveBytes?: (bytes: number) => boolean;
  /** Nothing when nobody can count. */
  countTokens: (body: Buffer) => Promise<number | undefined>;
}

const mark = "The tool's output was truncated";
const preview =
  /The tool's output was truncated due to being too long\. You can find the full output in a file at (file:\/\/\/[^\n]*\/output\.txt)\.\n\nHere is a preview with the middle of the output truncated:\n/;
const gap = /\n?<truncated \d+ of \d+ bytes from the middle of the output>\n?/;
/** What stands around the texts of a request, in tokens. */
const framing = 1024;
const strictText = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

type Fields = Record<string, unknown>;

interface Replacement {
  response: Fields;
  preview: string;
  whole: string;
}

/**
 * Gives the model the whole of what its tools have answered, the newest first, as far as it can read that. An output is
 * never cut anew: it is complete, or the preview that the engine has made of it.
 */
export async function inlineZundraToolOutputs(
  body: Buffer,
  context: ToolOutputContext | undefined,
  budget: RequestBudget,
): Promise<Buffer> {
  if (!context || budget.inputTokens <= 0 || !body.includes(mark)) return body;
  const request: unknown = JSON.parse(body.toString());
  if (!isRecord(request)) return body;
  const found = await findOutputs(request, body.length, context, budget);
  if (found.length === 0) return body;

  const fits = fitTest(request, budget);
  const encodedWith = (count: number) => {
    for (const [index, { response, preview: short, whole }] of found.entries()) {
      response.output = index < count ? whole : short;
    }
    return Buffer.from(JSON.stringify(request));
  };
  const all = encodedWith(found.length);
  if (await fits(all)) return all;
  let [most, tooMany] = [0, found.length];
  while (tooMany - most > 1) {
    const middle = Math.floor((most + tooMany) / 2);
    if (await fits(encodedWith(middle))) most = middle;
    else tooMany = middle;
  }
  return most === 0 ? body : encodedWith(most);
}

async function findOutputs(
  request: Fields,
  bodySize: number,
  context: ToolOutputContext,
  { maxBytes, reserveBytes }: RequestBudget,
): Promise<Replacement[]> {
  const found: Replacement[] = [];
  let size = bodySize;
  for (const { parts } of recordsIn(request.contents).toReversed()) {
    for (const { functionResponse } of recordsIn(parts).toReversed()) {
      const response = isRecord(functionResponse) ? functionResponse.response : undefined;
      if (!isRecord(response) || typeof response.output !== "string") continue;
      const { output } = response;
      const whole = await wholeOutput(output, context, { maxBytes, reserveBytes });
      if (whole === undefined) continue;
      const growth = writtenLength(whole) - writtenLength(output);
      if (size + growth > maxBytes) continue;
      size += growth;
      found.push({ response, preview: output, whole });
    }
  }
  return found;
}

const writtenLength = (text: string) => Buffer.byteLength(JSON.stringify(text));

/** Nothing when the file isn't the output that the preview shows. */
async function wholeOutput(
  output: string,
  { home, conversationIds }: ToolOutputContext,
  { maxBytes, reserveBytes }: Pick<RequestBudget, "maxBytes" | "reserveBytes">,
): Promise<string | undefined> {
  const begun = preview.exec(output);
  if (!begun?.[1]) return undefined;
  try {
    const recorded = zundraToolOutput(home, conversationIds, fileURLToPath(begun[1]));
    if (!recorded) return undefined;
    const bytes = await readRecordedOutput(recorded.path, {
      maximumBytes: maxBytes,
      ...(reserveBytes && { mayRead: reserveBytes }),
    });
    const text = strictText.decode(bytes);
    const [head, tail, ...more] = output.slice(begun.index + begun[0].length).split(gap);
    const isShown =
      head !== undefined &&
      tail !== undefined &&
      more.length === 0 &&
      text.startsWith(head) &&
      text.endsWith(tail);
    if (!isShown || text === "") return undefined;
    const prefix = output.slice(0, begun.index);
    return text.startsWith(prefix) ? text : prefix + text;
  } catch {
    return undefined;
  }
}

/** Counting costs a question to the service, so what surely fits isn't counted. */
function fitTest(request: Fields, { inputTokens, countTokens }: RequestBudget) {
  const isText = !hasMedia(request);
  let canCount = true;
  return async (encoded: Buffer): Promise<boolean> => {
    // No text has more tokens than bytes.
    if (isText && encoded.length + framing <= inputTokens) return true;
    if (!canCount) return false;
    const count = await countTokens(encoded);
    canCount = count !== undefined;
    return count !== undefined && count <= inputTokens;
  };
}

const mediaFields = ["inlineData", "fileData", "cachedContent"];

function hasMedia(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(hasMedia);
  if (!isRecord(value)) return false;
  return mediaFields.some((name) => Boolean(value[name])) || Object.values(value).some(hasMedia);
}
