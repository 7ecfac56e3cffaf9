import {
  createCipheriv,
  createDecipheriv,
  type DecipherGCM,
  randomBytes,
  randomUUID,
} from "node:crypto";
import { closeSync } from "node:fs";
import { join } from "node:path";
import type { ChunkRef } from "@zundra/protocol/manifest";
import { settings } from "@zundra/protocol/settings";
import * as z from "zod/mini";
import { createFile, writeAll } from "../../worker/file-reads.ts";
import { ContentMeter } from "./file-content.ts";
import type { SyncService } from "./sync-service.ts";

const algorithm = "aes-256-gcm";

export interface Envelope {
  envelopeId: string;
  ciphertextSha256: string;
  ciphertextSize: number;
  chunks?: ChunkRef[];
}

export interface SealedFile extends Envelope {
  /** Holds what is encrypted. */
  file: string;
}

export interface EnvelopePlace {
  workspaceId: string;
  /** Moved to another path, it can't be opened. */
  path: string;
}

const boundTo = ({ workspaceId, path }: EnvelopePlace, envelopeId: string) =>
  Buffer.from(JSON.stringify([settings.cloud.envelopeLabel, 3, workspaceId, path, envelopeId]));

export type StoreKey = (key: {
  id: string;
  key: string;
  nonce: string;
  tag: string;
}) => Promise<void>;

export const storeKeysAt =
  (service: SyncService, workspacePath: string): StoreKey =>
  async (key) => {
    await service.api(`${workspacePath}/file-keys`, "POST", key);
  };

/** Encrypts content under a key of its own, which only the service keeps. */
export async function seal(
  read: (take: (bytes: Buffer) => void) => void,
  place: EnvelopePlace,
  staging: string,
  storeKey: StoreKey,
): Promise<SealedFile> {
  const envelopeId = randomUUID();
  const [key, nonce] = [randomBytes(32), randomBytes(12)];
  try {
    const cipher = createCipheriv(algorithm, key, nonce).setAAD(boundTo(place, envelopeId));
    const path = join(staging, `${envelopeId}.sealed`);
    const file = createFile(path);
    const meter = new ContentMeter();
    const put = (bytes: Buffer) => {
      meter.add(bytes);
      writeAll(file, bytes);
    };
    try {
      read((bytes) => put(cipher.update(bytes)));
      put(cipher.final());
    } finally {
      closeSync(file);
    }
    const { sha256, size, chunks } = meter.finish();
    await storeKey({
      id: envelopeId,
      key: key.toString("base64"),
      nonce: nonce.toString("base64"),
      tag: cipher.getAuthTag().toString("base64"),
    });
    const envelope = { envelopeId, ciphertextSha256: sha256, ciphertextSize: size };
    return { file: path, ...envelope, ...(chunks && { chunks }) };
  } finally {
    key.fill(0);
  }
}

const fileKey = z.object({ key: z.string(), nonce: z.string(), tag: z.string() });

/** Decrypts what `seal` has made. At its end it fails unless all of it is as it was. */
export async function openEnvelope(
  service: SyncService,
  workspacePath: string,
  place: EnvelopePlace,
  envelopeId: string,
): Promise<DecipherGCM> {
  const answer = await service.api(`${workspacePath}/file-keys/${envelopeId}`);
  const { key, nonce, tag } = fileKey.parse(answer);
  const secret = Buffer.from(key, "base64");
  try {
    return createDecipheriv(algorithm, secret, Buffer.from(nonce, "base64"), { authTagLength: 16 })
      .setAuthTag(Buffer.from(tag, "base64"))
      .setAAD(boundTo(place, envelopeId));
  } finally {
    secret.fill(0);
  }
}
