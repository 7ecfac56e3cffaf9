export interface StoredFile {
  uid: string;
  id: string;
  /** Hex. */
  sha256: string;
  /** What the host names of stored files end with. */
  blobHostSuffix: string;
}

/**
 * An address of the blob store at which this very file may be written (`upload`) or read
 * (`content`). Everything else that calls itself one is refused.
 */
export function validateSignedUploadUrl(
  address: string,
  object: "upload" | "content",
  { uid, id, sha256, blobHostSuffix }: StoredFile,
): string {
  const { protocol, username, password, hostname, pathname } = new URL(address);
  const isStore =
    protocol === "https:" &&
    !username &&
    !password &&
    blobHostSuffix !== "" &&
    hostname.endsWith(blobHostSuffix);
  const [, , tenants, owner = "", ...place] = pathname.split("/");
  const isOwn = tenants === "tenants" && decode(owner) === uid;
  const [, workspace] = place;
  const places = [
    `workspaces/${workspace}/attachments/${id}/${object}`,
    `cas/${sha256.slice(0, 2)}/${sha256}`,
  ];
  if (isStore && isOwn && places.includes(place.join("/"))) return address;
  throw new Error("Unrecognized workspace attachment URL");
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}
