import { isRecord } from "@zundra/protocol/values";
import { LineSplitter } from "@zundra/system/json-lines";

/** What a tool tells while it works: a text, or a first look at its result. */
export type ToolProgress = string | Record<string, unknown>;

/**
 * Reads what a tool answers: lines with its progress and at last its result, or the result alone. Fails when the answer
 * is longer than `maximumBytes`, or ends without a result.
 */
export async function readToolResponse(
  response: Pick<Response, "body">,
  maximumBytes: number,
  onProgress: (progress: ToolProgress) => void,
): Promise<Record<string, unknown>> {
  const splitter = new LineSplitter(maximumBytes);
  /** A result alone may be written over many lines. */
  const rest: string[] = [];
  const take = (line: Buffer) => {
    const value = rest.length === 0 ? parse(line.toString()) : undefined;
    const progress =
      isRecord(value) && Object.keys(value).length === 1 ? value.progress : undefined;
    if (typeof progress === "string" || isRecord(progress)) onProgress(progress);
    else if (line.length > 0) rest.push(line.toString());
  };
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.length;
    if (size > maximumBytes) throw new Error("The tool's answer is too long.");
    for (const line of splitter.split(Buffer.from(part))) take(line);
  }
  // The last line may have no end.
  for (const line of splitter.split(Buffer.from("\n"))) take(line);

  const value = parse(rest.join("\n"));
  const isWrapped = isRecord(value) && Object.keys(value).length === 1 && isRecord(value.result);
  const result = isWrapped ? value.result : value;
  if (!isRecord(result)) throw new Error("The tool gave no result.");
  return result;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
