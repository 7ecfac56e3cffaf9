import { parseAddress } from "./addresses.ts";

/** Whose part of the blob store an address must lead to. */
export interface BlobOwner {
  uid: string;
  /** What the host names of stored files end with, the leading dot included. */
  blobHostSuffix: string;
}

export interface StoredFile extends BlobOwner {
  id: string;
  /** In hexadecimal digits. */
  sha256: string;
}

/** Whether this very attachment may be written (`upload`) or read (`content`) there. */
export function isAttachmentAddress(
  address: unknown,
  object: "upload" | "content",
  { id, sha256, ...owner }: StoredFile,
): boolean {
  const [, , tenants, tenant = "", ...place] = storePath(address, owner)?.split("/") ?? [];
  const places = [
    `workspaces/${place[1]}/attachments/${id}/${object}`,
    `cas/${sha256.slice(0, 2)}/${sha256}`,
  ];
  return tenants === "tenants" && decoded(tenant) === owner.uid && places.includes(place.join("/"));
}

/** Whether files of the account may be fetched there. What comes is checked by its hash. */
export function isDownloadAddress(address: unknown, owner: BlobOwner): boolean {
  const mine = `/tenants/${encodeURIComponent(owner.uid)}/`;
  return storePath(address, owner)?.includes(mine) ?? false;
}

/** Where among the account's own files an address leads that came with a turn; nothing for any other place. */
export function placeOfTurnFile(address: unknown, owner: BlobOwner): string | undefined {
  const path = storePath(address, owner);
  const { host = "" } = parseAddress(address) ?? {};
  const isHost = /^[0-9a-f]{32}$/.test(host.slice(0, -owner.blobHostSuffix.length));
  const own = `/zundra-workspaces/tenants/${encodeURIComponent(owner.uid)}/`;
  return isHost && path?.startsWith(own) ? path.slice(own.length) : undefined;
}

/** Whether an address leads to the blob store. */
export const isStoreAddress = (address: unknown, blobHostSuffix: string): boolean =>
  storePath(address, { blobHostSuffix }) !== undefined;

/** The path of an address of the blob store; nothing for any other. */
function storePath(
  address: unknown,
  { blobHostSuffix }: Pick<BlobOwner, "blobHostSuffix">,
): string | undefined {
  const url = parseAddress(address);
  if (!url || blobHostSuffix === "") return undefined;
  const { protocol, username, password, hostname, pathname } = url;
  const isStore = protocol === "https:" && !username && !password;
  return isStore && hostname.endsWith(blobHostSuffix) ? pathname : undefined;
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

const spareMs = 30_000;

/** Whether a signed address is about to end. One that doesn't tell holds. */
export function isSignedUrlExpiring(address: string, now = Date.now()): boolean {
  const query = parseAddress(address)?.searchParams;
  const date = /^(\d{4})(\d{2})(\d{2}T\d{2})(\d{2})(\d{2}Z)$/.exec(query?.get("X-Amz-Date") ?? "");
  const seconds = Number(query?.get("X-Amz-Expires"));
  if (!date || !Number.isFinite(seconds) || seconds <= 0) return false;
  const [, year, month, hour, minute, second] = date;
  const signedAt = Date.parse(`${year}-${month}-${hour}:${minute}:${second}`);
  return signedAt + seconds * 1000 < now + spareMs;
}
