import { isUtf8 } from "node:buffer";
import { posix } from "node:path";
import { cannotClean, type Cleaning } from "../cleaning.ts";
import { withoutPictureDetails } from "../picture-details.ts";
import { MarkupCleaner } from "./markup.ts";
import { packParts, type Part, unpackParts } from "./parts.ts";

/** Parts about the document, its makers and their computers, by what leads to them. */
const toldRelation =
  /\/(?:core-properties|(?:extended|custom)-?properties|thumbnail|customXml(?:Props)?|digital-signature\/\w+|printerSettings|changesInfo|revisionInfo|classificationlabels|powerPivotData)["']/i;
/** The same in open documents, which have fixed names for them. */
const toldPart = /^(?:META-INF\/\w*signatures\.xml|Thumbnails\/.*)$/;

const relation = /<(\w+:)?Relationship\s[^<>]*(?:\/>|>\s*<\/\1Relationship>)/g;
/** Entries of the lists of all parts. Presentations also name what they keep for other programs. */
const entry =
  /<(?:\w+:)?(?:Override|file-entry)\s[^<>]*(?:PartName|full-path)=["']([^"']*)["'][^<>]*\/>/g;
const ownData = /<p:custData\s[^<>]*\/>/g;
const aboutDocument = /(<office:meta(?:\s[^<>]*)?>)([^]*)(?=<\/office:meta>)/;
/** By this, programs know how others have drawn a page. */
const generator = /<meta:generator>[^<]*<\/meta:generator>/;

/** Older formats, and what is protected by a password. They tell of people in many more places. */
export const isOldOffice = (bytes: Buffer): boolean =>
  /^(?:d0cf11e0a1b11ae1|7b5c727466)/.test(bytes.toString("hex", 0, 8));

const sameName = (name: string) => name.replace(/^\//, "").toLowerCase();

/** What a relation of one part leads to. */
function targetOf(part: string, found: string): string {
  const target = /\sTarget=["']([^"']*)/.exec(found)?.[1] ?? "";
  return sameName(
    posix.join(target.startsWith("/") ? "" : posix.dirname(posix.dirname(part)), target),
  );
}

/**
 * A document, table or presentation as it is read, without the names and folders of those who made it. What is no such
 * file stays as it is.
 */
export async function withoutOfficeDetails(bytes: Buffer, cleaning: Cleaning): Promise<Buffer> {
  const parts = await unpackParts(bytes);
  const isOffice = parts.some(
    ({ name, content }) =>
      name === "[Content_Types].xml" ||
      (name === "mimetype" && content.includes("application/vnd.oasis.opendocument")),
  );
  if (!isOffice) return bytes;
  const markup = new MarkupCleaner(cleaning);
  const told = new Set<string>();
  for (const { name, content } of parts) {
    if (toldPart.test(name)) told.add(sameName(name));
    if (!name.endsWith(".rels")) continue;
    for (const [found] of content.toString().matchAll(relation)) {
      if (toldRelation.test(found)) told.add(targetOf(name, found));
    }
  }
  for (const { name, content } of parts) {
    if (told.has(sameName(name)) || name === "meta.xml") markup.learnNames(content.toString());
  }
  const cleaned: Part[] = [];
  for (const part of parts) {
    if (told.has(sameName(part.name))) continue;
    cleaned.push({ ...part, content: await cleanPart(part, markup, cleaning, told) });
  }
  return packParts(cleaned);
}

async function cleanPart(
  { name, content }: Part,
  markup: MarkupCleaner,
  cleaning: Cleaning,
  told: ReadonlySet<string>,
): Promise<Buffer> {
  const start = content.toString("latin1", 0, 100).trimStart();
  const isMarkup = /^(?:\xef\xbb\xbf)?\s*</.test(start);
  if (!isMarkup) {
    const isHidden = /\.(?:xml|rels|vml)$/i.test(name) && start !== "";
    if (isHidden || isOldOffice(content)) throw new Error(cannotClean);
    return start.startsWith("PK\x03\x04")
      ? withoutOfficeDetails(content, cleaning)
      : withoutPictureDetails(content);
  }
  const text = content.toString();
  if (!isUtf8(content) || text.includes("encryption-data")) throw new Error(cannotClean);
  const kept = text
    .replace(relation, (found) => (toldRelation.test(found) ? "" : found))
    .replace(ownData, "")
    .replace(entry, (found, path: string) => (told.has(sameName(path)) ? "" : found))
    .replace(aboutDocument, (_found, start: string, about: string) => {
      return start + (generator.exec(about)?.[0] ?? "");
    });
  return Buffer.from(await markup.clean(kept));
}
