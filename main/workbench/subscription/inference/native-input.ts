import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ZUNDRA_INLINE_ATTACHMENT_BYTES } from "@zundra/protocol/attachment-types";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { isRecord, textOf } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

const mediaKinds = ["image", "document", "audio", "video"];
const extensions: Readonly<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/webp": ".webp",
  "application/pdf": ".pdf",
  "audio/wav": ".wav",
  "audio/mpeg": ".mp3",
  "video/mp4": ".mp4",
};
/** Belongs to another model, or can't be read by anybody. */
const withheld = new Set(["signature", "thought_signature", "encrypted_content"]);

/** What an agent has told its model so far, with the media in it as files. */
export async function stageInput(
  input: unknown,
  folder: string,
): Promise<{ text: string; attachments: ChatAttachment[] }> {
  const attachments: ChatAttachment[] = [];
  let total = 0;

  const stageMedia = async (value: Fields, data: string): Promise<object> => {
    const bytes = Buffer.from(data, "base64");
    total += bytes.length;
    if (bytes.toString("base64") !== data || total > ZUNDRA_INLINE_ATTACHMENT_BYTES) {
      throw new Error("subscription_attachment_limit");
    }
    const extension = extensions[textOf(value.mime_type) || textOf(value.mimeType)];
    if (!extension) throw new Error("subscription_attachment_format_unavailable");
    const id = `attachment-${attachments.length}${extension}`;
    const path = join(folder, id);
    const name = `attachment${extension}`;
    attachments.push({ id, name, path, kind: "file", size: bytes.length });
    await writeFile(path, bytes, { mode: 0o600, flag: "wx" });
    return { type: "attached_context", name: id };
  };
  const stage = async (value: unknown): Promise<unknown> => {
    if (Array.isArray(value)) {
      const staged: unknown[] = [];
      for (const part of value) staged.push(await stage(part));
      return staged;
    }
    if (!isRecord(value)) return value;
    const { type, data } = value;
    if (mediaKinds.includes(textOf(type)) && typeof data === "string") {
      return stageMedia(value, data);
    }
    const kept: Fields = {};
    for (const [name, member] of Object.entries(value)) {
      if (!withheld.has(name)) kept[name] = await stage(member);
    }
    return kept;
  };
  const staged = await stage(input ?? "");
  return { text: typeof staged === "string" ? staged : JSON.stringify(staged), attachments };
}

/** The same as steps, from which the user's own words can be told. */
export function inputSteps(input: unknown): Fields[] {
  if (!Array.isArray(input)) {
    return [{ type: "user_input", content: [{ type: "text", text: textOf(input) }] }];
  }
  const isPart = ({ type }: Fields) => type === "text" || mediaKinds.includes(textOf(type));
  return input
    .filter(isRecord)
    .map((step) => (isPart(step) ? { type: "user_input", content: [step] } : step));
}
