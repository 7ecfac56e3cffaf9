import { readFile, stat } from "node:fs/promises";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { rasterMime } from "../../files/raster-mime.ts";
import type { RuntimeTurnInput } from "../contracts/runtime-contract.ts";
import { wrapPlanUserPrompt } from "../contracts/workflow-prompts.ts";

type MessageBlock =
  | { type: "text"; text: string }
  | { type: "image"; source: { type: "base64"; media_type: string; data: string } };

/** The message that makes the agent shorten what it remembers of the chat. */
export const compactMessage = "/compact";

/** Models refuse larger pictures, and then every later message with them. In bytes. */
const largestPicture = 3_750_000;

/** What the agent reads at the beginning of a turn. */
export async function userMessage(input: RuntimeTurnInput, context = ""): Promise<MessageBlock[]> {
  const attached = await Promise.all(input.attachments.map(blockFor));
  return [...(context ? [textBlock(context)] : []), textBlock(promptFor(input)), ...attached];
}

const textBlock = (text: string): MessageBlock => ({ type: "text", text });

function promptFor({ prompt, executionMode, hasWorkspaceContext }: RuntimeTurnInput): string {
  if (prompt === compactMessage) return prompt;
  if (executionMode === "plan" && !prompt.startsWith("PLAN MODE (")) {
    return wrapPlanUserPrompt(prompt, "claude", { hasWorkspaceContext });
  }
  // The tool carries out such words itself: "/clear" makes it forget the chat.
  return prompt.startsWith("/") ? ` ${prompt}` : prompt;
}

async function blockFor(attachment: ChatAttachment): Promise<MessageBlock> {
  const { kind, path, reference } = attachment;
  if (reference) {
    const { startLine, endLine = startLine } = reference;
    const lines = startLine === undefined ? "" : ` (lines ${startLine}–${endLine})`;
    return textBlock(`User-selected ${reference.kind} reference: ${path}${lines}`);
  }
  const picture = kind === "image" ? await readPicture(path) : undefined;
  return picture ?? textBlock(`Attached ${kind === "folder" ? "folder" : "file"}: ${path}`);
}

/** Nothing for what a model can't take as it is: the agent can still read it from its file. */
async function readPicture(path: string): Promise<MessageBlock | undefined> {
  if ((await stat(path)).size > largestPicture) return undefined;
  const bytes = await readFile(path);
  const type = rasterMime(bytes);
  if (!type) return undefined;
  const data = bytes.toString("base64");
  return { type: "image", source: { type: "base64", media_type: type, data } };
}
