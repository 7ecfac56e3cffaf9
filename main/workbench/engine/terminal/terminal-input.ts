import { isAbsolute } from "node:path";
import * as z from "zod";
import type { ChatPermission } from "@zundra/protocol/records/choices";

/** Who pays: a Gemini key, through the relay, or the user's own account with Google. */
export type TerminalSource = "google-api" | "google-account";

/** What the engine's own interface is started for. */
export interface TerminalInput {
  source: TerminalSource;
  cwd: string;
  permission: ChatPermission;
  initialPrompt?: string | undefined;
  /** A home of its own for one service. */
  profileKey?: string | undefined;
  model?: string | undefined;
  /** The engine runs it at each change of its state. */
  statusCommand?: string | undefined;
  /** No model may be asked. */
  readOnly?: boolean | undefined;
  /** Before the engine starts. What it gives is called when the engine has ended. */
  prepareProfile?: ((home: string, version: string) => Promise<(() => unknown) | void>) | undefined;
}

const essentials = z.object({
  source: z.enum(["google-api", "google-account"]),
  cwd: z.string().refine(isAbsolute),
  permission: z.enum(["ask", "edit", "full"]),
});
const prompt = z.optional(z.string().max(200_000));
const profileKey = z.optional(z.string().regex(/^[\w-]{1,128}$/));

function fail(message: string): never {
  throw new Error(message);
}

/** Fails with the first thing that is wrong. */
export function checkTerminalInput(input: TerminalInput): void {
  if (!essentials.safeParse(input).success) fail("Invalid terminal session configuration.");
  if ("remote" in input || "project" in input) fail("This operation is no longer supported.");
  if (!prompt.safeParse(input.initialPrompt).success) fail("Invalid initial terminal prompt.");
  if (!profileKey.safeParse(input.profileKey).success) fail("Invalid service profile.");
}

export function terminalArguments(input: TerminalInput, model: string): string[] {
  const { source, permission, initialPrompt } = input;
  return [
    permission === "full" ? "--dangerously-skip-permissions" : "--sandbox",
    ...(source === "google-api" ? ["--model", model] : []),
    ...(initialPrompt ? ["--prompt-interactive", initialPrompt] : []),
    "--log-file",
    "/dev/null",
  ];
}
