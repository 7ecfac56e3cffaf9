import { isUtf8 } from "node:buffer";
import { bundleHtmlPreview } from "@zundra/protocol/html-bundle";
import type { FilePreview } from "@zundra/protocol/records/files";
import { hasShareSecret } from "@zundra/protocol/sharing";
import { mapInSteps } from "@zundra/system/steps";
import { type Cleaning, needsReview } from "./cleaning.ts";
import { withoutFileDetails } from "./file-details.ts";
import type { ShareAsset } from "./share-turns.ts";

const textType =
  /^(?:text\/|image\/svg|application\/(?:json|javascript)|application\/octet-stream$)/;
const proseType = /^text\/(?:plain|markdown|csv)$/;
const looksBinary = (bytes: Buffer) => bytes.subarray(0, 8192).includes(0);

/** Windows writes many texts in UTF-16, and old programs theirs with a byte for each letter. */
function encodingOf(bytes: Buffer): BufferEncoding {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf16le";
  return isUtf8(bytes) ? "utf8" : "latin1";
}

/** Characters that are looked through at a time. */
const pieceLength = 128 * 1024;
/** A key in many lines is no longer. */
const longestKey = 20_000;
/** Data and code may have no lines, but the end of a value or statement. */
const otherEnd = /",|[;}]/g;

function endOfPiece(text: string, from: number): number {
  const line = text.indexOf("\n", from) + 1;
  if (line > 0 && line < from + pieceLength) return line;
  otherEnd.lastIndex = from;
  return otherEnd.test(text) ? otherEnd.lastIndex : text.length;
}

/** Cuts a text where a line ends, but not within a key. */
function* piecesOf(text: string): Generator<string> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + pieceLength < text.length ? endOfPiece(text, start + pieceLength) : text.length;
    const from = Math.max(start, end - longestKey);
    const around = text.slice(from, end + longestKey);
    const key = around.lastIndexOf("-----BEGIN ", end - from);
    const keyEnd = key < 0 ? -1 : around.indexOf("-----END ", key);
    if (keyEnd >= end - from) end = endOfPiece(text, from + keyEnd);
    yield text.slice(start, end);
  }
}

/** A file as it goes out: a text without secrets and private paths, others without what they tell of their makers. */
export async function cleanShareFile(
  mime: string,
  bytes: Buffer,
  cleaning: Cleaning,
): Promise<Buffer> {
  const { clean, cleanCode, redact } = cleaning;
  const encoding = encodingOf(bytes);
  const isText = textType.test(mime) && (encoding === "utf16le" || !looksBinary(bytes));
  if (!isText) return withoutFileDetails(bytes, cleaning);
  const text = bytes.toString(encoding);
  const cleaned = await mapInSteps(piecesOf(text), (piece) => {
    if (!redact && hasShareSecret(piece)) throw new Error(needsReview);
    return proseType.test(mime) ? clean(piece) : cleanCode(piece);
  });
  const whole = cleaned.join("");
  return whole === text ? bytes : Buffer.from(whole, encoding);
}

const withSlashes = (path: string) => path.replaceAll("\\", "/").replace(/^\//, "");

/** A web page with what it takes from other files of its turn; nothing when it needs none. */
export async function framedPage(
  page: ShareAsset,
  bytes: Buffer,
  assets: readonly ShareAsset[],
  cleaning: Cleaning,
): Promise<string | undefined> {
  const { name, path = name } = page;
  const beside = assets.filter(
    (asset) => asset.source === "generated" && asset.turnId === page.turnId && asset.path,
  );
  let secret: unknown;
  const read = async (asked: string): Promise<FilePreview> => {
    const file = beside.find((asset) => withSlashes(asset.path ?? "") === withSlashes(asked));
    if (!file) throw new Error("The page's turn made no such file.");
    const content = await cleanedOrTold(file.mime, await file.read());
    const { mime } = file;
    return {
      path: asked,
      name: file.name,
      ext: /\.[^.]*$/.exec(asked)?.[0] ?? `.${asked}`,
      size: content.length,
      ...(mime.startsWith("image/")
        ? { kind: "image", dataUrl: `data:${mime};base64,${content.toString("base64")}` }
        : { kind: "text", content: content.toString(), truncated: false }),
    };
  };
  // Whoever bundles takes a file that can't be read for a missing one.
  const cleanedOrTold = async (mime: string, content: Buffer) => {
    try {
      return await cleanShareFile(mime, content, cleaning);
    } catch (error) {
      secret = error;
      throw error;
    }
  };
  const { previewContent } = await bundleHtmlPreview(
    {
      path,
      name,
      kind: "text",
      ext: ".html",
      size: bytes.length,
      content: bytes.toString(),
      truncated: false,
    },
    read,
  );
  if (secret !== undefined) throw secret;
  return previewContent;
}
