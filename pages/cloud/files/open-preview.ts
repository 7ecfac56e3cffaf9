import { ATTACHMENT_MIME } from "@zundra/protocol/attachment-types";
import { DownloadSource } from "@zundra/protocol/downloads";
import { type FilePreview, filePreviewSchema } from "@zundra/protocol/records/files";
import * as z from "zod/mini";
import { toBase64 } from "../bytes.ts";
import { renderOfficePreview } from "./office-preview.ts";
import type { StagedFile } from "./staged-files.ts";
import { readAnswer } from "../read-answer.ts";

const MiB = 1024 * 1024;
const limits = { data: 36 * MiB, office: 16 * MiB, text: MiB, lookedAt: 8192 } as const;

const offices = [".docx", ".xlsx", ".pptx"];

const answerSchema = z.looseObject({
  kind: z.string(),
  path: z.string(),
  name: z.string(),
  ext: z.string(),
  size: z.number(),
  download: z.optional(z.unknown()),
});

/** Of what a page shows from its bytes alone; other documents are read first. */
function mediaTypeOf(ext: string): string | undefined {
  const type = ATTACHMENT_MIME[ext];
  return type && /^(?:image|audio|video)\/|\/pdf$/.test(type) ? type : undefined;
}

/** Completes what the service says of a file with its content, which lies elsewhere. */
export async function openPreview(
  answer: unknown,
  stage: (source: DownloadSource, type: string) => Promise<StagedFile>,
  signal: AbortSignal,
): Promise<FilePreview> {
  const { download, ...preview } = readAnswer(answerSchema, answer);
  if (download === undefined || preview.kind === "binary")
    return readAnswer(filePreviewSchema, preview);
  const type = mediaTypeOf(preview.ext);
  const staged = await stage(
    readAnswer(DownloadSource, download),
    type ?? "application/octet-stream",
  );
  if (type && /^(?:audio|video)/.test(type)) {
    return readAnswer(filePreviewSchema, { ...preview, dataUrl: staged.address });
  }
  try {
    const content = type
      ? await dataOf(staged.file, type)
      : await contentOf(staged.file, preview.ext, signal);
    return readAnswer(filePreviewSchema, { ...preview, ...content });
  } finally {
    staged.dispose();
  }
}

async function dataOf(file: File, type: string): Promise<object> {
  if (file.size > limits.data) return { kind: "binary" };
  const bytes = new Uint8Array(await file.arrayBuffer());
  return { dataUrl: `data:${type};base64,${toBase64(bytes)}` };
}

async function contentOf(file: File, ext: string, signal: AbortSignal): Promise<object> {
  if (file.size > limits.office) return { kind: "binary" };
  if (offices.includes(ext)) {
    const office = await renderOfficePreview(await file.arrayBuffer(), ext, signal);
    return { kind: ext.slice(1), ...office };
  }
  const start = new Uint8Array(await file.slice(0, limits.text).arrayBuffer());
  if (start.subarray(0, limits.lookedAt).includes(0)) return { kind: "binary" };
  // The cut may be in the middle of a character.
  const content = new TextDecoder().decode(start, { stream: true });
  return { kind: "text", content, truncated: file.size > limits.text };
}
