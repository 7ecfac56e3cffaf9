import { isUtf8 } from "node:buffer";
import { hasShareSecret } from "@zundra/protocol/sharing";
import { mapInSteps } from "@zundra/system/steps";
import { type Cleaning, needsReview } from "./cleaning.ts";
import { withoutFileDetails } from "./file-details.ts";

const textType =
  /^(?:text\/|image\/svg|application\/(?:json|javascript)|application\/octet-stream$)/;
const proseType = /^text\/(?:plain|markdown|csv)$/;
/** What drawing programs say of who drew it. */
const drawingDetails = /<metadata\b[^]*?<\/metadata\s*>/gi;
/** A PDF file may begin like a text. */
const looksBinary = (bytes: Buffer) =>
  bytes.subarray(0, 8192).includes(0) || bytes.toString("latin1", 0, 5) === "%PDF-";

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
export async function cleanFile(mime: string, bytes: Buffer, cleaning: Cleaning): Promise<Buffer> {
  const { clean, cleanCode, redact } = cleaning;
  const encoding = encodingOf(bytes);
  const isText = textType.test(mime) && (encoding === "utf16le" || !looksBinary(bytes));
  if (!isText) return withoutFileDetails(bytes, cleaning);
  const text = bytes.toString(encoding);
  const cleaned = await mapInSteps(piecesOf(text), (piece) => {
    if (!redact && hasShareSecret(piece)) throw new Error(needsReview);
    return proseType.test(mime) ? clean(piece) : cleanCode(piece);
  });
  const joined = cleaned.join("");
  const whole = mime.startsWith("image/svg") ? joined.replace(drawingDetails, "") : joined;
  return whole === text ? bytes : Buffer.from(whole, encoding);
}
