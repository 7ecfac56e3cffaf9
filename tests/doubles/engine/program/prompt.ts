import { existsSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Part } from "./model.ts";
import { Fault } from "./record.ts";

interface Block {
  type: string;
  text?: string;
  uri?: string;
  mimeType?: string;
  data?: string;
  resource?: { uri: string; mimeType?: string; blob?: string };
  annotations?: unknown;
}

export interface PromptCapabilities {
  image: boolean;
  audio: boolean;
  embeddedContext: boolean;
}

const contextTitle = "Visible conversation context from earlier turns:\n";

/** Looks at a prompt's blocks, and gives what the model reads of them. */
export function promptParts(
  blocks: Block[],
  capabilities: PromptCapabilities,
  version: string,
): Part[] {
  if (blocks.length === 0) throw new Fault("A prompt is empty");
  if (blocks.slice(1).some(({ text }) => text?.startsWith(contextTitle))) {
    throw new Fault("The earlier conversation doesn't come first");
  }
  // All other versions get such files in another way.
  const isEmbedded = ({ resource }: Block) =>
    resource &&
    !(version === "1.5.27" && /^(?:application\/pdf$|video\/)/.test(resource.mimeType!));
  if (blocks.some(isEmbedded)) throw new Fault(`A file is embedded for version ${version}`);
  return blocks.map((block) => partOf(block, capabilities));
}

function partOf(block: Block, capabilities: PromptCapabilities): Part {
  const { type, text, uri, mimeType, data, resource, annotations } = block;
  if (annotations !== undefined) throw new Fault("A prompt's block has annotations");
  if (type === "text") {
    if (!text?.trim()) throw new Fault("A prompt's text is empty");
    return { text };
  }
  if (type === "resource_link") {
    checkFile(uri);
    return { text: `[${uri}]` };
  }
  const capability = type === "resource" ? "embeddedContext" : (type as "image" | "audio");
  if (!capabilities[capability]) throw new Fault(`A prompt has ${type}, which isn't offered`);
  if (resource) checkFile(resource.uri);
  const bytes = data ?? resource?.blob;
  const media = mimeType ?? resource?.mimeType;
  if (!media || !bytes || !/^[\w+/]+={0,2}$/.test(bytes)) {
    throw new Fault(`A prompt's ${type} holds no bytes of a known type`);
  }
  return { inlineData: { mimeType: media, data: bytes } };
}

function checkFile(uri = ""): void {
  if (!uri.startsWith("file:///") || !existsSync(fileURLToPath(uri))) {
    throw new Fault(`${uri} is no file's address, or there is nothing`);
  }
}

/** What a hook puts before the model: a text, and files beside it. */
export function mediaOf({ systemMessage, media = [] }: Record<string, unknown>): Part[] {
  const files = media as { mimeType: string; uri: string }[];
  return [
    { text: String(systemMessage) },
    ...files.map(({ mimeType, uri }) => ({
      inlineData: { mimeType, data: readFileSync(fileURLToPath(uri)).toString("base64") },
    })),
  ];
}
