import { textStart } from "@zundra/protocol/values";
import { isText } from "@zundra/system/decode-text";
import { MediaInputError } from "../media-input-error.ts";
import { decodePage } from "../page-title.ts";
import {
  type Inflate,
  LargeArchiveError,
  type OfficeArchive,
  readZipArchive,
} from "../office-preview/archive.ts";
import { documentWithNotes } from "../office-preview/document.ts";
import { readOpenText } from "../office-preview/open-document.ts";
import { presentationText } from "../office-preview/presentation.ts";
import { spreadsheetText } from "../office-preview/spreadsheet-text.ts";

export interface DocumentOrder {
  bytes: Uint8Array;
  /** With its dot, in lower case. */
  extension: string;
  /** As its server calls it, where it has one. */
  type?: string;
  range?: string | undefined;
  /** Characters. */
  maximumLength: number;
}

export interface DocumentText {
  text: string;
  truncated: boolean;
}

/** Bytes. The texts of one document; agents read far more of it than anybody looks through in a preview. */
const largest = 192 * 1024 * 1024;

const sheets = new Set([".xlsx", ".xlsm", ".ods"]);
const texts: Readonly<Record<string, (archive: OfficeArchive) => string>> = {
  ".docx": documentWithNotes,
  ".pptx": presentationText,
  ".odt": readOpenText,
};

export const isSpreadsheet = (extension: string): boolean => sheets.has(extension);

/** Whether a document can be read without a model, or refused with a reason, by its name and how it begins. */
export const isReadableDocument = (extension: string, bytes: Uint8Array): boolean =>
  sheets.has(extension) || extension in texts || isOldOffice(bytes) || isPlainText(bytes);

function isPlainText(bytes: Uint8Array): boolean {
  const isPdf = Buffer.from(bytes.subarray(0, 5)).toString("latin1") === "%PDF-";
  return !isPdf && isText(bytes);
}

/** The container of Office files before 2007, in which later ones lie when they are locked. */
const isOldOffice = (bytes: Uint8Array) =>
  Buffer.from(bytes.subarray(0, 4)).toString("hex") === "d0cf11e0";

/** The words of a document. Fails with a sentence for the agent. */
export async function documentText(
  { bytes, extension, type = "", range, maximumLength }: DocumentOrder,
  inflate: Inflate,
): Promise<DocumentText> {
  if (isOldOffice(bytes)) throw new MediaInputError(refusalOf(bytes));
  if (sheets.has(extension)) {
    return spreadsheetText(await unpack(bytes, inflate), range, maximumLength);
  }
  const isPacked = extension in texts;
  const text = isPacked ? textOf(await unpack(bytes, inflate), extension) : decodePage(bytes, type);
  if (!text.trim()) throw new MediaInputError("No text stands in this document.");
  return { text: textStart(text, maximumLength), truncated: text.length > maximumLength };
}

/** Pictures aren't read here, and can be what matters. */
function textOf(archive: OfficeArchive, extension: string): string {
  const pages = [...archive].filter(([path]) =>
    /^(?:content|word\/document|ppt\/slides\/[^/]+)\.xml$/.test(path),
  );
  const count = pages.flatMap(([, xml]) => xml.match(/<(?:a:blip|draw:image)\s/g) ?? []).length;
  const note = count > 0 && `[Not shown here: ${count} ${count === 1 ? "picture" : "pictures"}.]`;
  return [note, texts[extension]?.(archive)].filter(Boolean).join("\n\n");
}

function refusalOf(bytes: Uint8Array): string {
  const isLocked = Buffer.from(bytes).includes(Buffer.from("EncryptedPackage", "utf16le"));
  return isLocked
    ? "This document is locked with a password. Save it without one first."
    : "This is a document of an old Office format. Save it as .xlsx, .docx or .pptx first.";
}

async function unpack(bytes: Uint8Array, inflate: Inflate): Promise<OfficeArchive> {
  let archive: OfficeArchive;
  try {
    archive = await readZipArchive(bytes, inflate, { member: largest, total: largest });
  } catch (error) {
    throw new MediaInputError(
      error instanceof LargeArchiveError
        ? "This document is too large to be read."
        : "This document is damaged or incomplete, or of another kind than its name says.",
      { cause: error },
    );
  }
  if (archive.get("META-INF/manifest.xml")?.includes("encryption-data")) {
    throw new MediaInputError(
      "This document is locked with a password. Save it without one first.",
    );
  }
  return archive;
}
