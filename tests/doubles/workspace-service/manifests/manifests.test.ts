import { createCipheriv, randomBytes } from "node:crypto";
import { settings } from "@zundra/protocol/settings";
import { expect, test } from "vitest";
import { sha256 } from "../files/blob-store.ts";
import { PlainBridge } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";
import { makePack } from "./make-pack.ts";

const all = serviceForTests();
const base64 = (bytes: Buffer) => bytes.toString("base64");

test("a folder's files are unpacked, decrypted and compared before they are its next revision", async () => {
  const bridge = new PlainBridge(all.client);
  const { workspaceId } = bridge;
  await bridge.provision({ syncPolicy: "cloud" });
  const place = `/v1/workspaces/${workspaceId}`;

  const plain = Buffer.from("Hello");
  const { bytes: archive, pack, offsets } = makePack([plain]);
  const secret = Buffer.from("KEY=1");
  const [key, nonce] = [randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const where = [settings.cloud.envelopeLabel, 3, workspaceId, ".env", "envelope"];
  cipher.setAAD(Buffer.from(JSON.stringify(where)));
  const sealed = Buffer.concat([cipher.update(secret), cipher.final()]);
  const envelope = {
    id: "envelope",
    key: base64(key),
    nonce: base64(nonce),
    tag: base64(cipher.getAuthTag()),
  };
  expect((await all.client.ask(`POST ${place}/file-keys`, envelope)).data).toEqual({});

  const facts = { mode: 0o644, mtimeMs: 0 };
  const manifest = (envPath: string, baseRevision: string | null = null) => ({
    formatVersion: 3,
    workspaceId,
    baseRevision,
    packs: [pack],
    entries: [
      {
        ...facts,
        tier: "A",
        relPath: "a.txt",
        size: 5,
        sha256: sha256(plain),
        packSha256: pack.sha256,
        offset: offsets.get(sha256(plain)),
      },
      {
        ...facts,
        tier: "E",
        relPath: envPath,
        size: 5,
        sha256: sha256(secret),
        envelopeId: "envelope",
        ciphertextSha256: sha256(sealed),
        ciphertextSize: sealed.length,
      },
    ],
  });
  const propose = (proposed: object) => all.client.ask(`POST ${place}/manifest?packs=1`, proposed);
  const commit = (revision: string, committed: object) =>
    all.client.ask(`POST ${place}/manifest/commit?packs=1`, { revision, manifest: committed });

  all.service.strike({ name: "full" });
  expect((await propose(manifest(".env"))).data.error.code).toBe("storage_quota_exceeded");
  const { data: plan } = await propose(manifest(".env"));
  expect((await commit(plan.revision, manifest(".env"))).data.error.code).toBe(
    "manifest_incomplete",
  );
  const objects = new Map([archive, sealed].map((bytes) => [sha256(bytes), bytes]));
  for (const { sha256: hash, url, headers } of plan.uploads) {
    expect((await all.client.blob("PUT", url, headers, objects.get(hash))).status).toBe(200);
  }
  // The same document is the same revision, and lacks nothing any more.
  const again = await propose(manifest(".env"));
  expect(again.data).toEqual({ revision: plan.revision, missingHashes: [], uploads: [] });

  // An encrypted file opens in its own place alone.
  const { data: moved } = await propose(manifest("stolen/.env"));
  expect((await commit(moved.revision, manifest("stolen/.env"))).status).toBe(400);
  expect(all.service.takeFaults()).toHaveLength(1);
  expect((await commit(plan.revision, manifest(".env"))).data).toEqual({ revision: plan.revision });
  const { data: head } = await all.client.ask(`GET ${place}/manifest?packs=1`);
  expect((await all.client.blob("GET", head.sourcePackUrls[pack.sha256])).bytes).toEqual(archive);
  expect((await propose(manifest(".env"))).data.error.code).toBe("revision_conflict");
  expect((await propose(manifest("a/.GIT/config", plan.revision))).status).toBe(400);
  expect(all.service.takeFaults()).toHaveLength(1);
});
