import type { RuntimeTurnInput } from "../contracts/runtime-contract.ts";

type Needed = "chatId" | "cwd" | "model" | "effort" | "prompt";

/** A turn that belongs to no chat of the user's. It may change nothing and gets no tools, unless the caller says so. */
export function turnBeside(
  given: Pick<RuntimeTurnInput, Needed> & Partial<RuntimeTurnInput>,
): RuntimeTurnInput {
  return {
    turnId: given.chatId,
    routingPrompt: given.prompt,
    fullContext: () => "",
    // Whatever a key pays for is answered without the engine.
    billingSource: "google-subscription",
    permission: "ask",
    scope: "scratch",
    hasWorkspaceContext: false,
    executionMode: "default",
    readOnly: false,
    nativeAccount: false,
    attachments: [],
    extraDirs: [],
    mcpServers: {},
    skills: [],
    mayWrite: Promise.resolve(),
    ...given,
  };
}
