import {
  buildZundraSystemInstructions,
  ZUNDRA_DELIVERABLE_INSTRUCTION,
} from "@zundra/protocol/instructions";
import { isRecord } from "@zundra/protocol/values";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import { ZUNDRA_ACP_DIRECT_MCP_VERSION } from "../versions.ts";

type Fields = Record<string, unknown>;

/** How the program introduces itself. It lets the engine neither read files nor run commands through it. */
export const initializeRequest = {
  protocolVersion: 1,
  clientInfo: { name: "zundra", title: "Zundra", version: "0.2.9" },
  clientCapabilities: {
    fs: { readTextFile: false, writeTextFile: false },
    terminal: false,
    elicitation: { form: {}, url: {} },
    session: { compaction: {}, notices: {} },
  },
};

/** A prompt that makes the agent's memory of the chat shorter. */
export const compactMessage = "/compact";

export interface SessionNeeds {
  /** How many folders the agent gets. */
  roots: number;
  httpServers: boolean;
}

/** What the engine can do. Fails with a sentence when the session needs more. */
export function agentCapabilities(answer: unknown, needs: SessionNeeds): Fields {
  if (!isRecord(answer) || answer.protocolVersion !== 1) {
    throw new Error("Zundra could not initialize this session.");
  }
  const capabilities = isRecord(answer.agentCapabilities) ? answer.agentCapabilities : {};
  const session = within(capabilities, "sessionCapabilities");
  if (!session.close || !session.resume) {
    throw new Error("The Zundra agent cannot safely close or resume private conversations.");
  }
  if (needs.roots > 1 && !session.additionalDirectories) {
    throw new Error("The Zundra agent does not support additional workspace directories.");
  }
  if (needs.httpServers && within(capabilities, "mcpCapabilities").http !== true) {
    throw new Error("This connection could not load the requested integration.");
  }
  return capabilities;
}

export interface SessionRequest {
  roots: readonly string[];
  servers: readonly { name: string }[];
  version: string;
  capabilities: Fields;
  instructions: string;
}

const eagerServers: ReadonlySet<string> = new Set([
  "zundra_tools",
  "zundra_workspace",
  "zundra_inference",
]);

/** What a new session is made with, and an old one is gone on with. */
export function sessionParameters(request: SessionRequest): Fields {
  const { roots, servers, version, capabilities, instructions } = request;
  const [cwd, ...additionalDirectories] = roots;
  const session = within(capabilities, "sessionCapabilities");
  const own = within(within(within(capabilities, "_meta"), "antigravity"), "systemPrompt");
  const takesAppended = !session.systemPrompt && own.append === true;
  const eager = servers.map(({ name }) => name).filter((name) => eagerServers.has(name));
  const extensions = {
    ...(takesAppended && { systemPrompt: { append: instructions } }),
    ...(version === ZUNDRA_ACP_DIRECT_MCP_VERSION &&
      eager.length > 0 && { eagerMcpServers: eager }),
  };
  return {
    cwd,
    mcpServers: servers,
    ...(additionalDirectories.length > 0 && { additionalDirectories }),
    ...(Boolean(session.systemPrompt) && {
      systemPrompt: { mode: "append", content: [{ type: "text", text: instructions }] },
    }),
    ...(Object.keys(extensions).length > 0 && { _meta: { antigravity: extensions } }),
  };
}

export interface InstructionOptions {
  /** There is no key for what a Google account doesn't offer. */
  isKeyless: boolean;
  /** Finished files go into the working folder. */
  delivers: boolean;
}

export function sessionInstructions(
  { scope, googleAccountId, host }: Pick<RuntimeTurnInput, "scope" | "googleAccountId" | "host">,
  { isKeyless, delivers }: InstructionOptions,
): string {
  const googleAccount = googleAccountId !== undefined;
  const facts = { googleAccount, keylessSubscription: googleAccount && isKeyless };
  return [
    buildZundraSystemInstructions({ agent: "zundra", scope, ...facts }),
    delivers && ZUNDRA_DELIVERABLE_INSTRUCTION,
    host?.rules,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function within(fields: Fields, name: string): Fields {
  const value = fields[name];
  return isRecord(value) ? value : {};
}
