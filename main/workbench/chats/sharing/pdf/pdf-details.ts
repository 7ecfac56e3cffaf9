import { hasShareSecret } from "@zundra/protocol/sharing";
import { nextStep } from "@zundra/system/steps";
import { cannotClean, type Cleaning, needsReview } from "../cleaning.ts";
import { withoutPictureDetails } from "../picture-details.ts";
import { PdfObjects } from "./objects.ts";
import { Reference, stringOf, textOfString, type Value, written } from "./values.ts";

/** What programs keep beside a page for themselves, and files that nobody sees. */
const told = ["/Metadata", "/PieceInfo", "/LastModified", "/EmbeddedFiles", "/AF", "/EF"];

/**
 * A PDF file as it is read: its newest pages and all that they need, without who made them, with what, and how they were
 * before.
 */
export async function withoutPdfDetails(given: Buffer, cleaning: Cleaning): Promise<Buffer> {
  // Mail and web programs leave lines before it, which its own places don't count.
  const bytes = given.subarray(given.indexOf("%PDF-"));
  const objects = new PdfObjects(bytes);
  const { trailers } = objects;
  const root = trailers.find((trailer) => trailer.has("/Root"))?.get("/Root");
  const isLocked = trailers.some((trailer) => trailer.has("/Encrypt"));
  if (isLocked || !(root instanceof Reference)) throw new Error(cannotClean);

  const [version = "%PDF-1.7"] = /%PDF-\d\.\d/.exec(bytes.toString("latin1", 0, 1024)) ?? [];
  const parts = [Buffer.from(`${version}\n%\xe2\xe3\xcf\xd3\n`, "latin1")];
  let length = parts[0]!.length;
  const places = new Map<number, string>();
  const open = [root.id];
  const seen = new Set(open);
  const follow = ({ id }: Reference) => {
    if (!seen.has(id)) open.push(id);
    seen.add(id);
  };
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    await nextStep();
    const object = objects.get(id);
    if (!object) continue;
    const { generation } = object;
    const value = cleanValue(object.value, cleaning, follow);
    const stream = object.stream && plainStream(value, object.stream);
    if (stream && value instanceof Map) value.set("/Length", String(stream.length));
    const part = Buffer.concat([
      Buffer.from(`${id} ${generation} obj\n${written(value)}\n`, "latin1"),
      ...(stream ? [Buffer.from("stream\n"), stream, Buffer.from("\nendstream\n")] : []),
      Buffer.from("endobj\n"),
    ]);
    places.set(
      id,
      `${String(length).padStart(10, "0")} ${String(generation).padStart(5, "0")} n \n`,
    );
    parts.push(part);
    length += part.length;
  }
  const size = [...places.keys()].reduce((a, b) => Math.max(a, b), 0) + 1;
  const free = "0000000000 65535 f \n";
  const table = Array.from({ length: size }, (_place, id) => places.get(id) ?? free).join("");
  const end = `xref\n0 ${size}\n${table}trailer\n<</Size ${size} /Root ${written(root)}>>\nstartxref\n${length}\n%%EOF\n`;
  return Buffer.concat([...parts, Buffer.from(end)]);
}

function cleanValue(value: Value, cleaning: Cleaning, follow: (to: Reference) => void): Value {
  if (value instanceof Reference) {
    follow(value);
    return value;
  }
  if (Array.isArray(value)) return value.map((one) => cleanValue(one, cleaning, follow));
  if (typeof value === "string") return cleanString(value, cleaning);
  // Whoever signed it has signed what it tells of them, too.
  if (value.has("/ByteRange")) throw new Error(cannotClean);
  const isNote = value.has("/Subtype") && value.has("/Rect") && value.get("/Subtype") !== "/Widget";
  const kept = new Map<string, Value>();
  for (const [name, entry] of value) {
    if (told.includes(name)) continue;
    const isAuthor = isNote && name === "/T";
    kept.set(name, isAuthor ? "(Author)" : cleanValue(entry, cleaning, follow));
  }
  return kept;
}

function cleanString(value: string, { clean, redact }: Cleaning): string {
  if (!/^[(<]/.test(value) || value.length < 8) return value;
  const text = textOfString(value);
  // Some are numbers, such as the colours of a picture.
  if (/[\0-\b]/.test(text)) return value;
  if (!redact && hasShareSecret(text)) throw new Error(needsReview);
  const shown = clean(text);
  return shown === text ? value : stringOf(shown);
}

/** Photos keep their own details within a page. */
const plainStream = (about: Value, stream: Buffer): Buffer =>
  about instanceof Map && /^\[?\/DCTDecode\]?$/.test(written(about.get("/Filter") ?? ""))
    ? withoutPictureDetails(stream)
    : stream;
