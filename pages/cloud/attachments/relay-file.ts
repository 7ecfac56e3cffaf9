import { sha256 } from "@noble/hashes/sha2.js";
import {
  encodeFolderInput,
  type FolderInput,
  LocalContextAttachment,
} from "@zundra/protocol/attachments";
import { portableName } from "@zundra/protocol/paths";
import { portablePathSchema } from "@zundra/protocol/schemas";
import { credentialPath, credentialScanner } from "@zundra/protocol/secrets";
import { isRecord } from "@zundra/protocol/values";
import { piecesOf, toBase64, toHex } from "../bytes.ts";
import { sessionPath } from "../session/acknowledgement.ts";
import type { FolderEntry } from "./folder-entries.ts";
import type { TransferClient } from "./send-browser-file.ts";

const MiB = 1024 * 1024;
const largest = 64 * MiB;
const pieceBytes = 512 * 1024;
const largestFolder = 32 * MiB;
const mostFiles = 2000;
const skippedFolder = /(?:^|\/)(?:\.git|node_modules|\.next|\.turbo|\.cache)(?:\/|$)/;

type RelayClient = Pick<TransferClient, "request">;

interface RelayedFile {
  chatId: string;
  name: string;
  blob: Blob;
  kind?: "file" | "folder";
}

/** Hands a file to the device on which the chat lives. Nothing of it stays in the cloud. */
export async function relayLocalAttachment(
  client: RelayClient,
  { chatId, name, blob, kind = "file" }: RelayedFile,
): Promise<LocalContextAttachment> {
  const { size } = blob;
  if (size < 1 || size > largest) {
    throw new Error("Choose a local-device attachment up to 64 MiB");
  }
  const hash = sha256.create();
  for await (const bytes of piecesOf(blob.stream())) hash.update(bytes);
  const transferId = crypto.randomUUID();
  const step = (operation: string, fields: object = {}) =>
    client.request(`${sessionPath(chatId)}/attachments`, "POST", {
      action: "relay",
      transfer: { transferId, operation, ...fields },
    });
  try {
    const about = { kind, name: portableName(name, kind), size, sha256: toHex(hash.digest()) };
    const begun = await step("begin", about);
    let offset = offsetOf(begun);
    if (!Number.isSafeInteger(offset) || offset < 0 || offset > size) {
      throw new Error("Invalid attachment transfer");
    }
    while (offset < size) {
      const piece = new Uint8Array(await blob.slice(offset, offset + pieceBytes).arrayBuffer());
      const written = await step("write", { offset, data: toBase64(piece) });
      offset += piece.length;
      if (offsetOf(written) !== offset) throw new Error("Incomplete attachment transfer");
    }
    return bindingOf(await step("commit"), size, kind);
  } catch (error) {
    // It only clears away what is useless now.
    void step("cancel").catch(() => undefined);
    throw error;
  }
}

const offsetOf = (answer: unknown) => (isRecord(answer) ? Number(answer.offset) : Number.NaN);

function bindingOf(answer: unknown, size: number, kind: string): LocalContextAttachment {
  const { data: binding } = LocalContextAttachment.safeParse(answer);
  const [, key] = /^context-local:([0-9a-f-]{36})$/.exec(binding?.id ?? "") ?? [];
  const isBound =
    binding?.path === `zundra-local-context:${key}` &&
    binding.size === size &&
    (kind === "folder") === (binding.kind === "folder");
  if (!binding || !isBound) throw new Error("Invalid attachment binding");
  return binding;
}

/** Hands a folder to that device, without what is secret or can be made again. */
export async function relayLocalFolder(
  client: RelayClient,
  { chatId, name, entries }: { chatId: string; name: string; entries: AsyncIterable<FolderEntry> },
): Promise<LocalContextAttachment> {
  const files: FolderInput["files"] = [];
  const seen = new Set<string>();
  let total = 0;
  for await (const entry of entries) {
    if (!("file" in entry)) continue;
    const path = portablePathSchema.parse(entry.path);
    if (credentialPath(path) || skippedFolder.test(path)) continue;
    if (seen.has(path)) throw new Error("Duplicate reference folder path.");
    seen.add(path);
    if (entry.file.size > largestFolder) {
      throw new Error("Reference folder relay supports files up to 32 MiB.");
    }
    const bytes = new Uint8Array(await entry.file.arrayBuffer());
    if (credentialScanner().push(bytes)) continue;
    total += bytes.length;
    if (total > largestFolder || files.length === mostFiles) {
      throw new Error("Reference folder relay supports up to 32 MiB and 2,000 files.");
    }
    files.push({ path, data: toBase64(bytes), sha256: toHex(sha256(bytes)) });
  }
  const blob = new Blob([encodeFolderInput(files) as Uint8Array<ArrayBuffer>]);
  return relayLocalAttachment(client, { chatId, name, blob, kind: "folder" });
}
