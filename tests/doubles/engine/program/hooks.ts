import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { unlucky } from "./luck/waiting.ts";
import { endTree } from "./process-group.ts";
import { note } from "./record.ts";
import { isObject } from "./strict-schema.ts";

export type HookEvent =
  "SessionStart" | "PreInvocation" | "PostInvocation" | "PreToolUse" | "PostToolUse" | "Stop";

interface Handler {
  type: string;
  timeout?: number;
  command: string;
}

interface Matcher {
  matcher?: string;
  hooks: Handler[];
}

export type HookAnswer = Record<string, unknown>;

/** Runs every hook of the home that listens to `event`, one after the other, and gives their answers. */
export async function runHooks(
  home: string,
  event: HookEvent,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<HookAnswer[]> {
  const tool = isObject(input.toolCall) ? String(input.toolCall.name) : undefined;
  const sent = unlucky("noCallId", event) && isObject(input.toolCall) ? withoutId(input) : input;
  const answers: HookAnswer[] = [];
  for (const handler of handlersOf(home, event, tool)) {
    const times = unlucky("hookTwice", event) ? 2 : 1;
    for (let time = 0; time < times; time += 1) {
      if (signal.aborted) break;
      const answer = await run(handler, event, sent, signal);
      note("hook", { event, input: sent, answer });
      answers.push(answer);
    }
  }
  return answers;
}

function withoutId(input: Record<string, unknown>): Record<string, unknown> {
  const { id: _id, ...toolCall } = input.toolCall as Record<string, unknown>;
  return { ...input, toolCall };
}

function handlersOf(home: string, event: HookEvent, tool: string | undefined): Handler[] {
  const file = join(home, ".gemini/config/hooks.json");
  const groups = Object.values(JSON.parse(readFileSync(file, "utf8")) as Record<string, unknown>);
  return groups.flatMap((group) => {
    if (!isObject(group) || group.enabled === false) return [];
    const listed = (group[event] ?? []) as (Handler | Matcher)[];
    return listed.flatMap((entry) => {
      if (!("hooks" in entry)) return entry;
      return matches(entry.matcher, tool) ? entry.hooks : [];
    });
  });
}

const matches = (matcher = "*", tool = "") =>
  matcher === "*" || matcher === "" || new RegExp(`^(?:${matcher})$`).test(tool);

/** A hook that says nothing, or not in time, forbids: that is the safe side. */
const silence: Partial<Record<HookEvent, HookAnswer>> = {
  PreToolUse: { decision: "deny" },
  PreInvocation: { terminationBehavior: "terminate" },
};

function run(
  { command, timeout = 60 }: Handler,
  event: HookEvent,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<HookAnswer> {
  return new Promise((resolve) => {
    const child = spawn("/bin/sh", ["-c", command], { stdio: ["pipe", "pipe", "ignore"] });
    const end = () => endTree(child.pid);
    const timer = setTimeout(end, timeout * 1000);
    signal.addEventListener("abort", end);
    const output: Buffer[] = [];
    child.stdout.on("data", (chunk: Buffer) => output.push(chunk));
    child.stdin.on("error", () => {});
    const text = JSON.stringify(input);
    // It must not have answered by then, however busy the computer is.
    if (unlucky("hookKilled", event)) setTimeout(end, 20);
    else child.stdin.end(unlucky("bigInput", event) ? text.padEnd(8_388_609) : text);
    child.on("error", () => {});
    child.on("close", () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      resolve(parse(Buffer.concat(output).toString()) ?? silence[event] ?? {});
    });
  });
}

function parse(text: string): HookAnswer | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
