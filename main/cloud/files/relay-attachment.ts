import { randomUUID } from "node:crypto";
import type { AttachmentFileSpec } from "@zundra/protocol/attachments";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { isRecord } from "@zundra/protocol/values";

/** The bytes, from the beginning each time. */
export type OpenContent = () => Uint8Array | AsyncIterable<Uint8Array>;

export interface RelayedAttachment {
  file: AttachmentFileSpec;
  open: OpenContent;
  kind?: "file" | "folder";
}

const largestSize = 64 * 1024 * 1024;
const largestPiece = 512 * 1024;

/** Hands an attachment, piece by piece, to the device on which its chat lives. Nothing stays in the cloud. */
export async function relayAttachmentInput(
  request: (body: { action: "relay"; transfer: object }) => Promise<unknown>,
  { file, open, kind = "file" }: RelayedAttachment,
): Promise<ChatAttachment> {
  const { name, size, sha256 } = file;
  if (size > largestSize) throw new Error("Choose a local-device attachment up to 64 MiB");
  const transferId = randomUUID();
  const step = (operation: string, fields: object = {}) =>
    request({ action: "relay", transfer: { transferId, operation, ...fields } });
  try {
    const begun = await step("begin", { kind, name, size, sha256 });
    if (offsetOf(begun) !== 0) throw new Error("Attachment binding changed");
    let sent = 0;
    for await (const piece of piecesOf(open())) {
      if (sent + piece.length > size) throw new Error("The selected file changed");
      const data = Buffer.from(piece).toString("base64");
      const written = await step("write", { offset: sent, data });
      sent += piece.length;
      if (offsetOf(written) !== sent) throw new Error("Incomplete attachment transfer");
    }
    if (sent !== size) throw new Error("The selected file changed");
    return bindingOf(await step("commit"), file);
  } catch (error) {
    // It only clears away what is useless now.
    step("cancel").catch(() => {});
    throw error;
  }
}

async function* piecesOf(content: ReturnType<OpenContent>): AsyncGenerator<Uint8Array> {
  const parts = content instanceof Uint8Array ? [content] : content;
  for await (const part of parts) {
    for (let at = 0; at < part.length; at += largestPiece) {
      yield part.subarray(at, at + largestPiece);
    }
  }
}

const offsetOf = (answer: unknown) => (isRecord(answer) ? answer.offset : undefined);

/** What the chat knows the attachment by from now on. */
function bindingOf(answer: unknown, file: AttachmentFileSpec): ChatAttachment {
  const { data: binding } = chatAttachmentSchema.safeParse(answer);
  const [, key] = /^context-local:([0-9a-f-]{36})$/.exec(binding?.id ?? "") ?? [];
  if (!binding || binding.path !== `zundra-local-context:${key}` || binding.size !== file.size) {
    throw new Error("Invalid attachment binding");
  }
  return binding;
}
