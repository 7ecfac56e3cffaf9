import { type Inflate, readZipArchive } from "../office-preview/archive.ts";
import { readOfficeFile } from "../office-preview/index.ts";
import { readOpenText } from "../office-preview/open-document.ts";
import { spreadsheetContent } from "../office-preview/spreadsheet-text.ts";

export interface DocumentText {
  text: string;
  truncated: boolean;
}

const sheets = new Set([".xlsx", ".xlsm", ".ods", ".xls"]);

/** Whether a document can be read without a model, by its name and how it begins. */
export function isReadableDocument(extension: string, bytes: Uint8Array): boolean {
  return (
    sheets.has(extension) || [".docx", ".pptx", ".odt"].includes(extension) || isPlainText(bytes)
  );
}

/** Text has none of the signs that only machines read. */
function isPlainText(bytes: Uint8Array): boolean {
  const start = bytes.subarray(0, 8_192);
  if (start.includes(0)) return false;
  const isPdf = Buffer.from(start.subarray(0, 5)).toString("latin1") === "%PDF-";
  return !isPdf && isUtf8(start);
}

function isUtf8(bytes: Uint8Array): boolean {
  try {
    // The cut may go through a character.
    new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
    return true;
  } catch {
    return false;
  }
}

/** The words of a document. Fails with a sentence for one that is damaged. */
export async function documentText(
  bytes: Uint8Array,
  extension: string,
  range: string | undefined,
  maximumLength: number,
  inflate: Inflate,
): Promise<DocumentText> {
  if (sheets.has(extension)) return spreadsheetContent(bytes, { inflate, range, maximumLength });
  const text = await wordsOf(bytes, extension, inflate);
  return { text: text.slice(0, maximumLength), truncated: text.length > maximumLength };
}

async function wordsOf(bytes: Uint8Array, extension: string, inflate: Inflate): Promise<string> {
  if (extension === ".odt") return readOpenText(await readZipArchive(bytes, inflate));
  if (extension === ".docx" || extension === ".pptx") {
    return (await readOfficeFile(bytes, extension, inflate)).content;
  }
  return new TextDecoder().decode(bytes);
}
