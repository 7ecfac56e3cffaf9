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
/** In the lists of all parts. */
const entry = /<(?:\w+:)?(?:Override|file-entry)\s[^<>]*\/>/g;
const entryName = /(?:PartName|full-path)=["']([^"']*)/;
/** What presentations keep for other programs. */
const ownData = /<p:custData\s[^<>]*\/>/g;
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

/** Files within files within files. */
const deepest = 4;

/** Whether an archive is a document, table or presentation. The names of parts are never packed. */
export const isOffice = (bytes: Buffer): boolean =>
  bytes.toString("latin1", 0, 4) === "PK\x03\x04" &&
  (bytes.includes("[Content_Types].xml") || bytes.includes("META-INF/manifest.xml"));

/** Such a file as it is read, without the names and folders of those who made it. */
export async function withoutOfficeDetails(
  bytes: Buffer,
  cleaning: Cleaning,
  depth = 0,
): Promise<Buffer> {
  if (depth > deepest) throw new Error(cannotClean);
  const parts = await unpackParts(bytes);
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
    const content = isMarkup(part)
      ? Buffer.from(await markup.clean(withoutTold(part, told)))
      : await cleanContent(part, cleaning, depth);
    cleaned.push({ ...part, content });
  }
  return packParts(cleaned);
}

const isMarkup = ({ content }: Part): boolean =>
  /^(?:\xef\xbb\xbf)?\s*</.test(content.toString("latin1", 0, 100));

/** Pictures, and whole documents within another. */
async function cleanContent({ name, content }: Part, cleaning: Cleaning, depth: number) {
  const isLocked = /\.(?:xml|rels|vml)$/i.test(name) && content.length > 0;
  if (isLocked || isOldOffice(content)) throw new Error(cannotClean);
  return isOffice(content)
    ? withoutOfficeDetails(content, cleaning, depth + 1)
    : withoutPictureDetails(content);
}

function withoutTold({ name, content }: Part, told: ReadonlySet<string>): string {
  const text = content.toString();
  const isLocked = name === "META-INF/manifest.xml" && text.includes("encryption-data");
  if (!isUtf8(content) || isLocked) throw new Error(cannotClean);
  if (/(?:^|\/)meta\.xml$/.test(name)) return withoutAbout(text);
  if (name.endsWith(".rels")) {
    return text.replace(relation, (found) => (toldRelation.test(found) ? "" : found));
  }
  if (/^(?:\[Content_Types\]|META-INF\/manifest)\.xml$/.test(name)) {
    const isTold = (found: string) => told.has(sameName(entryName.exec(found)?.[1] ?? ""));
    return text.replace(entry, (found) => (isTold(found) ? "" : found));
  }
  return name.startsWith("ppt/") ? text.replace(ownData, "") : text;
}

function withoutAbout(text: string): string {
  const [tag] = /<office:meta(?:\s[^<>]*)?>/.exec(text) ?? [];
  const end = text.lastIndexOf("</office:meta>");
  if (tag === undefined || end < 0) return text;
  const start = text.indexOf(tag) + tag.length;
  return text.slice(0, start) + (generator.exec(text)?.[0] ?? "") + text.slice(end);
}
