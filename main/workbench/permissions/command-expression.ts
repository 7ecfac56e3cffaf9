import { RE2JS } from "re2js";

const mark = "regex:";

export const isExpression = (target: string) => target.startsWith(mark);

/** Far more than rules for commands need. Compiling one of this size takes some milliseconds. */
const largestSize = 2000;
/** Each costs up to a millisecond, since it stands for hundreds of ranges. */
const mostScripts = 10;

/** Half a second's worth. The time for an expression grows with its size and with the command's. */
const mostSteps = 20_000_000;

/** The same rules are read again for each turn, and asked for each call. */
const compiled = new Map<string, RE2JS>();
const mostCompiled = 1000;

/**
 * The expression of a command rule that has one. Fails with a text for the user when it is none or too
 * large, or would take too long for the command.
 */
export function expressionOf(target: string, command = ""): RE2JS | undefined {
  if (!isExpression(target)) return undefined;
  const expression = compiled.get(target) ?? compile(target.slice(mark.length));
  if (compiled.size >= mostCompiled) compiled.clear();
  compiled.set(target, expression);
  if (expression.programSize() * command.length > mostSteps) throw new Error("Too slow.");
  return expression;
}

function compile(pattern: string): RE2JS {
  const scripts = pattern.match(/\\p/gi) ?? [];
  if (writtenOutSize(pattern) > largestSize || scripts.length > mostScripts) {
    throw new Error("The command expression repeats too much.");
  }
  try {
    return RE2JS.compile(pattern);
  } catch (error) {
    throw new Error("The command expression must be a valid RE2 pattern.", { cause: error });
  }
}

const parts = /\\(?:[pPx]\{\w*\}|.)|\[\^?\]?(?:\\.|[^\]\\])*\]|\{(\d+)(?:,(\d*))?\}|./gsu;

/** About how long the pattern is with its repetitions written out, which is what compiling does. */
function writtenOutSize(pattern: string): number {
  /** For each open group, the sizes before it and of its last part. */
  const open: number[] = [];
  let size = 0;
  let last = 0;
  for (const [part, least, most] of pattern.matchAll(parts)) {
    if (part === "(") {
      open.push(size);
      size = 0;
    } else if (part === ")") {
      last = size;
      size += open.pop() ?? 0;
    } else if (least === undefined) {
      last = 1;
      size += 1;
    } else {
      size += last * (Math.max(Number(least), Number(most || 0)) - 1);
    }
  }
  return size;
}
