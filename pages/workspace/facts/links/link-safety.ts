import { parseAddress } from "@zundra/protocol/addresses";
import { decodeEntities } from "@zundra/protocol/html-entities";
import { decodedPath, isAttachmentReference, isOnOtherComputer } from "../paths/file-references.ts";

/** Where a link in an agent's text leads. */
export type LinkTarget = { kind: "file" | "external"; value: string } | { kind: "blocked" };

/** Where an image in an agent's text comes from. */
export type ImageSource = { kind: "direct" | "file"; value: string } | { kind: "blocked" };

const blocked = { kind: "blocked" } as const;

/** Control characters are those before the blank, and delete. */
const isReadable = (text: string) => text !== "" && !/[^ -\uFFFF]|\u007F/.test(text);

const scheme = /^\s*[a-z][a-z\d+.-]*:/i;

interface PageFacts {
  document?: { documentElement: { dataset: { platform?: string } } };
}

const isOnWindows = () =>
  (globalThis as PageFacts).document?.documentElement.dataset.platform === "win32";

/** "C:\\" looks like the beginning of an address, and only Windows has such paths. */
const withoutDrive = (path: string) =>
  isOnWindows() ? path.replace(/^[a-z]:(?=[\\/])/i, "") : path;

const isSafePath = (path: string) =>
  isReadable(path) && !scheme.test(withoutDrive(path)) && !isOnOtherComputer(path);

/** A text as a reader sees it, so that `mailto&colon;` is known for what it is. */
const readAddress = (text: string | null | undefined) => decodeEntities(text ?? "").trim();

/** What may be done with a link; whatever isn't known to be safe is blocked. */
export function classifyLink(href: string | null | undefined): LinkTarget {
  return classifyDecodedLink(readAddress(href));
}

function classifyDecodedLink(href: string): LinkTarget {
  if (!isReadable(href)) return blocked;
  if (isAttachmentReference(href)) return { kind: "file", value: href };
  if (/^https?:\/\//i.test(href)) {
    const address = publicAddress(href);
    return address ? { kind: "external", value: address } : blocked;
  }
  return fileLink(href);
}

/** The same for links that may also be `file:` addresses. */
export function classifyHref(href: string | null | undefined): LinkTarget {
  const decoded = readAddress(href);
  return /^file:/i.test(decoded) ? fileLink(pathInAddress(decoded)) : classifyDecodedLink(decoded);
}

const lineAnchor = /(?:#L?\d+(?:-L?\d+)?(?:C\d+)?|:\d+(?::\d+)?)$/i;

/** Only what stands as it is tells a line: a name may hold the same signs, which are then encoded. */
function fileLink(path = ""): LinkTarget {
  const value = decodedPath(path.replace(lineAnchor, "")) ?? "";
  const isFile = isSafePath(value) && !value.startsWith("#");
  return isFile ? { kind: "file", value } : blocked;
}

/** The normal form of an address that signs nobody in. */
function publicAddress(address: string): string | undefined {
  const url = parseAddress(address);
  return url && !url.username && !url.password ? url.href : undefined;
}

/** The path of a `file:` address that names a file of this computer and nothing more, still encoded. */
function pathInAddress(address: string): string | undefined {
  const url = parseAddress(address);
  const isPlain = url && !url.host && !url.username && !url.password && !url.search && !url.hash;
  if (!isPlain) return undefined;
  const [, onWindows] = /^\/([a-z]:\/.*)/i.exec(url.pathname) ?? [];
  return onWindows && isOnWindows() ? onWindows : url.pathname;
}

const dataImage = /^data:image\/(?:png|jpeg|gif|webp|avif);base64,[a-z\d+/=\s]*$/i;

/**
 * Whether an image may be loaded, which happens without a click: only from secure pages, from its own
 * text or as a file.
 */
export function classifyImageSource(source: string | null | undefined): ImageSource {
  const given = readAddress(source);
  if (dataImage.test(given)) return { kind: "direct", value: given };
  if (!isReadable(given)) return blocked;
  if (isAttachmentReference(given)) return { kind: "file", value: given };

  const path = given.replace(/^sandbox:(?:\/\/)?(?=[/.])/i, "");
  if (/^https:\/\//i.test(path)) {
    const address = publicAddress(path);
    return address ? { kind: "direct", value: address } : blocked;
  }
  const file = /^file:/i.test(path) ? decodedPath(pathInAddress(path) ?? "") : localPath(path);
  return file !== undefined && isSafePath(file) ? { kind: "file", value: file } : blocked;
}

/** Looked at before and after decoding, as either form may be taken for an address. */
const localPath = (path: string) => (isSafePath(path) ? decodedPath(path) : undefined);
