import { parseAddress } from "@zundra/protocol/addresses";
import { decodedPath } from "../chat-view/tool-paths.ts";

/** Where a link in an agent's text leads. */
export type LinkTarget = { kind: "file" | "external"; value: string } | { kind: "blocked" };

/** Where an image in an agent's text comes from. */
export type ImageSource = { kind: "direct" | "file"; value: string } | { kind: "blocked" };

const blocked = { kind: "blocked" } as const;

const namedEntities = new Map([
  ["amp", "&"],
  ["quot", '"'],
  ["apos", "'"],
  ["lt", "<"],
  ["gt", ">"],
  ["colon", ":"],
  ["sol", "/"],
  ["bsol", "\\"],
]);

/** A text as a reader sees it, so that `mailto&colon;` is known for what it is. */
export function decodeEntities(text: string | null | undefined): string {
  return (text ?? "")
    .replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (entity, hex, decimal, name) => {
      if (name) return namedEntities.get(name.toLowerCase()) ?? entity;
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return code <= 0x10ffff ? String.fromCodePoint(code) : "\uFFFD";
    })
    .trim();
}

const uuid = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
const attachment = new RegExp(`^zundra-(?:attachment|local-context):${uuid}$`, "i");

/** Whether a path names something that was attached to a chat. */
export function isAttachmentReference(path: string): boolean {
  return attachment.test(path);
}

/** Control characters are those before the blank, and delete. */
const isReadable = (text: string) => text !== "" && !/[^ -\uFFFF]|\u007F/.test(text);

const scheme = /^\s*[a-z][a-z\d+.-]*:/i;

/** Windows takes any two slashes for the name of another computer, and signs in there by itself. */
export function isOnOtherComputer(path: string): boolean {
  return /^\s*[\\/]{2}/.test(path);
}

const isSafePath = (path: string) =>
  isReadable(path) && !scheme.test(path) && !isOnOtherComputer(path) && !path.startsWith("#");

/** What may be done with a link; whatever isn't known to be safe is blocked. */
export function classifyLink(href: string | null | undefined): LinkTarget {
  return classifyDecodedLink(decodeEntities(href));
}

function classifyDecodedLink(href: string): LinkTarget {
  if (!isReadable(href)) return blocked;
  if (isAttachmentReference(href)) return { kind: "file", value: href };
  if (/^https?:\/\//i.test(href)) {
    const address = publicAddress(href);
    return address ? { kind: "external", value: address } : blocked;
  }
  return fileLink(decodedPath(href));
}

/** The same for links that may also be `file:` addresses. */
export function classifyHref(href: string | null | undefined): LinkTarget {
  const decoded = decodeEntities(href);
  return /^file:/i.test(decoded) ? fileLink(pathOfAddress(decoded)) : classifyDecodedLink(decoded);
}

const lineAnchor = /(?:#L?\d+(?:-L?\d+)?(?:C\d+)?|:\d+(?::\d+)?)$/i;

function fileLink(path: string | undefined): LinkTarget {
  const value = path?.replace(lineAnchor, "") ?? "";
  return isSafePath(value) ? { kind: "file", value } : blocked;
}

/** The normal form of an address that signs nobody in. */
function publicAddress(address: string): string | undefined {
  const url = parseAddress(address);
  return url && !url.username && !url.password ? url.href : undefined;
}

/** The path of a `file:` address that names a file of this computer and nothing more. */
function pathOfAddress(address: string): string | undefined {
  const url = parseAddress(address);
  const isPlain = url && !url.host && !url.username && !url.password && !url.search && !url.hash;
  return isPlain ? decodedPath(url.pathname) : undefined;
}

const dataImage = /^data:image\/(?:png|jpeg|gif|webp|avif);base64,[a-z\d+/=\s]*$/i;

/**
 * Whether an image may be loaded, which happens without a click: only from secure pages, from its own
 * text or as a file.
 */
export function classifyImageSource(source: string | null | undefined): ImageSource {
  const given = decodeEntities(source);
  if (dataImage.test(given)) return { kind: "direct", value: given };
  if (!isReadable(given)) return blocked;
  if (isAttachmentReference(given)) return { kind: "file", value: given };

  const path = given.replace(/^sandbox:(?:\/\/)?(?=[/.])/i, "");
  if (/^https:\/\//i.test(path)) {
    const address = publicAddress(path);
    return address ? { kind: "direct", value: address } : blocked;
  }
  const file = /^file:/i.test(path) ? pathOfAddress(path) : localPath(path);
  return file !== undefined && isSafePath(file) ? { kind: "file", value: file } : blocked;
}

/** Looked at before and after decoding, as either form may be taken for an address. */
const localPath = (path: string) => (isSafePath(path) ? decodedPath(path) : undefined);
