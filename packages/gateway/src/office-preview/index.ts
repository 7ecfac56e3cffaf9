import { type Inflate, largestOfficeFile, readZipArchive } from "./archive.ts";
import { readDocument } from "./document.ts";
import type { OfficePreview } from "./office-preview.ts";
import { readPresentation } from "./presentation.ts";
import { readWorkbook } from "./workbook-preview.ts";

const readers = { ".xlsx": readWorkbook, ".docx": readDocument, ".pptx": readPresentation };
export type OfficeExtension = keyof typeof readers;

const largestPreview = 6 * 1024 * 1024;

export const isOfficeExtension = (extension: string): extension is OfficeExtension =>
  Object.hasOwn(readers, extension);

/** What a workbook, document or presentation holds, for the canvas and for agents. */
export async function readOfficeFile(
  bytes: Uint8Array,
  extension: OfficeExtension,
  inflate: Inflate,
): Promise<OfficePreview> {
  if (bytes.length > largestOfficeFile) throw new Error("The Office file is too large.");
  const preview = readers[extension](await readZipArchive(bytes, inflate));
  const size = new TextEncoder().encode(JSON.stringify(preview)).length;
  if (size > largestPreview) throw new Error("The Office preview is too large.");
  return preview;
}
