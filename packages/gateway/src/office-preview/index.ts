import { largestOfficeFile, readZipArchive, type Unpacker } from "./archive.ts";
import { readDocument } from "./document.ts";
import type { OfficePreview } from "./office-preview.ts";
import { readPresentation } from "./presentation.ts";
import { readWorkbook } from "./workbook-preview.ts";

type Read = (bytes: Uint8Array, unpacker: Unpacker) => Promise<OfficePreview>;

const readers = {
  ".xlsx": readWorkbook,
  ".docx": async (bytes, { inflate }) => readDocument(await readZipArchive(bytes, inflate)),
  ".pptx": async (bytes, { inflate }) => readPresentation(await readZipArchive(bytes, inflate)),
} satisfies Record<string, Read>;
export type OfficeExtension = keyof typeof readers;

const largestPreview = 6 * 1024 * 1024;

export const isOfficeExtension = (extension: string): extension is OfficeExtension =>
  Object.hasOwn(readers, extension);

/** What a workbook, document or presentation holds, for the canvas and for agents. */
export async function readOfficeFile(
  bytes: Uint8Array,
  extension: OfficeExtension,
  unpacker: Unpacker,
): Promise<OfficePreview> {
  if (bytes.length > largestOfficeFile) throw new Error("The Office file is too large.");
  const preview = await readers[extension](bytes, unpacker);
  const size = new TextEncoder().encode(JSON.stringify(preview)).length;
  if (size > largestPreview) throw new Error("The Office preview is too large.");
  return preview;
}
