import { createHash } from "node:crypto";
import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { type BlobOwner, placeOfTurnFile } from "@zundra/protocol/signed-addresses";
import * as z from "zod/mini";
import { isInside } from "../../files/inside.ts";
import { readAtMost } from "../../network/read-at-most.ts";
import type { Attachments } from "../../workbench/files/attachments.ts";
import { BridgeError } from "../context.ts";

const largestFile = 24 * 1024 * 1024;

const storedFiles = z.array(
  z.looseObject({
    url: z.string(),
    name: z.string(),
    size: z.number(),
    sha256: z.string(),
    mimeType: z.string(),
  }),
);
type StoredFile = z.infer<typeof storedFiles>[number];

/** Gives the chat here what a message of the cloud carries: files of this computer, then those of the cloud. */
export async function takeAttachments(
  { id, cwd = "" }: { id: string; cwd?: string | undefined },
  attachments: Attachments,
  {
    start,
    local,
    owner,
    signal,
  }: {
    start: BridgeDesktopTurnStart;
    local: readonly ChatAttachment[];
    owner: BlobOwner;
    signal: AbortSignal;
  },
): Promise<ChatAttachment[]> {
  const taken: ChatAttachment[] = [];
  for (const file of local) {
    const { path, name, reference } = file;
    if (reference && (path === cwd || isInside(cwd, path))) {
      taken.push(file);
      continue;
    }
    const [copy] = await attachments.attach(id, [{ path, name }]);
    if (copy) taken.push({ ...copy, name, ...(reference && { reference }) });
  }
  for (const file of storedFiles.parse(start.attachments ?? [])) {
    const bytes = await fetchFile(file, start, owner, signal);
    const { name, mimeType } = file;
    taken.push(...(await attachments.attach(id, [{ name, mimeType, bytes }])));
  }
  return taken;
}

async function fetchFile(
  { url, size, sha256 }: StoredFile,
  { workspaceId }: BridgeDesktopTurnStart,
  owner: BlobOwner,
  signal: AbortSignal,
): Promise<Buffer> {
  const folder = `workspaces/${encodeURIComponent(workspaceId)}/attachments/`;
  if (!placeOfTurnFile(url, owner)?.startsWith(folder)) throw new BridgeError("attachment_scope");
  if (size > largestFile) throw new BridgeError("attachment_too_large");
  const response = await fetch(url, { redirect: "error", signal });
  if (!response.ok || Number(response.headers.get("content-length")) !== size) {
    await response.body?.cancel();
    throw new BridgeError("attachment_unavailable");
  }
  const bytes = await readAtMost(response, size);
  const isWhole =
    bytes?.length === size && createHash("sha256").update(bytes).digest("hex") === sha256;
  if (!bytes || !isWhole) throw new BridgeError("attachment_integrity");
  return bytes;
}
