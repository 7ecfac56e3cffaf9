import { readFile, realpath, stat } from "node:fs/promises";
import { basename, extname, isAbsolute, join } from "node:path";
import { pathToFileURL } from "node:url";
import { extractOfficeAttachmentText } from "@zundra/gateway/attachment-text";
import { ATTACHMENT_MIME } from "@zundra/protocol/attachment-types";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { isRecord } from "@zundra/protocol/values";
import { decodeText } from "@zundra/system/decode-text";
import { isWithin } from "../../../files/inside.ts";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import { captureZundraMedia, zundraMediaResource } from "../home/media.ts";
import { engineFolders } from "../home/private-files.ts";
import type { NativeMedia } from "../home/records.ts";
import type { EngineSession } from "../session/engine-session.ts";
import { ZUNDRA_ACP_DIRECT_MCP_VERSION, ZUNDRA_ACP_SUBSCRIPTION_BASELINE } from "../versions.ts";

type Block = Record<string, unknown>;

export interface PromptContent {
  blocks: Block[];
  /** What the model gets beside them, right before it is asked. */
  media: NativeMedia[];
}

/** Bytes. All files of a prompt together that don't go as links. */
const largestRequest = 24 * 1024 * 1024;
const largestText = 4 * 1024 * 1024;

const documents: ReadonlySet<string> = new Set([".docx", ".pptx", ".odt", ".xlsx", ".xls", ".ods"]);
const inlineImages: ReadonlySet<string> = new Set([
  "image/png",
  "image/jpeg",
  "image/gif",
  "image/webp",
]);
const mediaTypes = /^(?:audio\/|video\/|application\/(?:pdf$|vnd\.|msword|rtf))/;

const text = (content: string): Block => ({ type: "text", text: content });

/** What the engine gets as the prompt. Fails with a sentence for the user when something can't be sent. */
export async function promptContent(
  input: RuntimeTurnInput,
  context: string | undefined,
  session: EngineSession,
): Promise<PromptContent> {
  const content: PromptContent = { blocks: [], media: [] };
  const { blocks } = content;
  if (context) blocks.push(text(`Visible conversation context from earlier turns:\n${context}`));
  if (input.prompt.trim()) blocks.push(text(input.prompt));
  const files = new PromptFiles(session, content);
  for (const attachment of input.attachments) {
    if (!isAbsolute(attachment.path)) throw new Error("Zundra attachments need absolute paths.");
    const path = await realpath(attachment.path);
    if (attachment.reference) {
      blocks.push(...(await reference(attachment, path, input.permission, session)));
      continue;
    }
    if (!session.roots.some((root) => isWithin(root, path))) {
      throw new Error("The attachment is outside the authorized Zundra workspace.");
    }
    const name = attachment.name || basename(path) || "Attachment";
    if (attachment.kind === "folder") blocks.push(link(path, name));
    else blocks.push(await files.block(path, name));
  }
  if (blocks.length === 0) throw new Error("Enter a message or attach a file.");
  return content;
}

const link = (path: string, name: string, mimeType?: string): Block => ({
  type: "resource_link",
  uri: pathToFileURL(path).href,
  name,
  ...(mimeType && { mimeType }),
});

/** What the user has pointed at with an "@". */
async function reference(
  { name, reference: to }: ChatAttachment,
  realPath: string,
  permission: RuntimeTurnInput["permission"],
  session: EngineSession,
): Promise<Block[]> {
  const { kind, token = "", startLine, endLine = startLine } = to ?? {};
  const path = kind === "skill" ? await mirroredSkill(realPath, session) : realPath;
  const isInScope = kind === "skill" || session.roots.some((root) => isWithin(root, path));
  if (permission !== "full" && !isInScope) {
    throw new Error("This reference is outside the chat’s workspace.");
  }
  const isApplied = kind === "skill" || kind === "rule";
  return [
    link(path, name || token),
    ...(isApplied ? [text(`Apply the user-selected ${kind} from ${path} to this request.`)] : []),
    ...(startLine === undefined
      ? []
      : [text(`Selected file lines: ${path}#L${startLine}-L${endLine}`)]),
  ];
}

/** The engine can read a skill only where it was copied for it. */
async function mirroredSkill(path: string, { home, skillSources }: EngineSession): Promise<string> {
  for (const [folder, { source }] of Object.entries(skillSources)) {
    const original = await realpath(join(source, "SKILL.md")).catch(() => undefined);
    if (original === path) {
      return realpath(join(home, engineFolders.skills, folder, "SKILL.md"));
    }
  }
  throw new Error("This skill is no longer enabled. Choose an enabled skill from Settings.");
}

/** Brings each attached file to the model in the best way that this engine has for it. */
class PromptFiles {
  readonly #session: EngineSession;
  readonly #content: PromptContent;
  readonly #can: Record<string, unknown>;
  #size = 0;

  constructor(session: EngineSession, content: PromptContent) {
    const { promptCapabilities } = session.capabilities;
    this.#session = session;
    this.#content = content;
    this.#can = isRecord(promptCapabilities) ? promptCapabilities : {};
  }

  async block(path: string, name: string): Promise<Block> {
    const status = await stat(path);
    if (!status.isFile()) {
      throw new Error("Zundra attachments must be regular files or explicitly attached folders.");
    }
    const { size } = status;
    const extension = extname(path).toLowerCase();
    const mimeType = ATTACHMENT_MIME[extension] ?? "";
    if (documents.has(extension)) {
      this.#count(size);
      const read = await extractOfficeAttachmentText(name, mimeType, await readFile(path));
      if (!read) {
        throw new Error("This document could not be extracted. Attach a PDF or text export.");
      }
      return attachedText(name, read);
    }
    const isImage = this.#can.image === true && inlineImages.has(mimeType);
    const isAudio = this.#can.audio === true && mimeType.startsWith("audio/");
    if (isImage || isAudio) {
      this.#count(size);
      const data = await readFile(path, "base64");
      return { type: isImage ? "image" : "audio", mimeType, data };
    }
    // Texts have so many names that only their content tells.
    const read = !mimeType && size <= largestText ? decodeText(await readFile(path)) : undefined;
    if (read !== undefined) {
      this.#count(size);
      return attachedText(name, read);
    }
    if (!mediaTypes.test(mimeType)) return link(path, name, mimeType);
    this.#count(size);
    return this.#media(path, name, mimeType);
  }

  #count(size: number): void {
    this.#size += size;
    if (this.#size > largestRequest) {
      throw new Error("Inline Zundra attachments exceed the 24 MB request limit.");
    }
  }

  async #media(path: string, name: string, mimeType: string): Promise<Block> {
    const { version, home, media, inference } = this.#session;
    const isEmbedded = mimeType === "application/pdf" || mimeType.startsWith("video/");
    if (
      version === ZUNDRA_ACP_DIRECT_MCP_VERSION &&
      this.#can.embeddedContext === true &&
      isEmbedded
    ) {
      const blob = await readFile(path, "base64");
      return { type: "resource", resource: { uri: pathToFileURL(path).href, mimeType, blob } };
    }
    if (version === ZUNDRA_ACP_SUBSCRIPTION_BASELINE) {
      const captured = await captureZundraMedia(path, mimeType, name, home);
      this.#content.media.push(captured);
      const isKnown = media.nativeAssets.some((asset) => asset.path === captured.path);
      if (!isKnown) media.nativeAssets.push(captured);
      return text(
        `Attached ${name} (${mimeType}) is supplied directly as native media for this request. Answer from it ` +
          "without reading the file again; use tools only for requested edits or programmatic operations.",
      );
    }
    if (!inference) throw new Error("This connection could not process the attachment.");
    const resource = await zundraMediaResource(path, mimeType);
    const isKnown = media.resources.some(({ token }) => token === resource.token);
    if (!isKnown) media.resources.push(resource);
    return text(`Attached ${name} (${mimeType})\n${resource.token}`);
  }
}

const attachedText = (name: string, content: string): Block =>
  text(`[Zundra attachment content: ${JSON.stringify(name)}]\n${content}`);
