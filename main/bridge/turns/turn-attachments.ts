import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { type BlobOwner, placeOfTurnFile } from "@zundra/protocol/signed-addresses";
import * as z from "zod/mini";
import { isWithin } from "../../files/inside.ts";
import type { Attachments } from "../../workbench/files/attachments.ts";
import { BridgeError } from "../context.ts";
import { fetchFile } from "../message-files.ts";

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
    if (reference && isWithin(cwd, path)) {
      taken.push(file);
      continue;
    }
    const [copy] = await attachments.attach(id, [{ path, name }]);
    if (copy) taken.push({ ...copy, name, ...(reference && { reference }) });
  }
  for (const file of storedFiles.parse(start.attachments ?? [])) {
    const bytes = await fetchAttachment(file, start, owner, signal);
    const { name, mimeType } = file;
    taken.push(...(await attachments.attach(id, [{ name, mimeType, bytes }])));
  }
  return taken;
}

async function fetchAttachment(
  file: StoredFile,
  { workspaceId }: BridgeDesktopTurnStart,
  owner: BlobOwner,
  signal: AbortSignal,
): Promise<Buffer> {
  const { url, size } = file;
  const folder = `workspaces/${encodeURIComponent(workspaceId)}/attachments/`;
  if (!placeOfTurnFile(url, owner)?.startsWith(folder)) throw new BridgeError("attachment_scope");
  if (size > largestFile) throw new BridgeError("attachment_too_large");
  const failures = { unavailable: "attachment_unavailable", damaged: "attachment_integrity" };
  return fetchFile(file, failures, signal);
}
