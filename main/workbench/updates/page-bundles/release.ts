import { createPrivateKey, createPublicKey, type KeyObject, sign, verify } from "node:crypto";
import {
  BRIDGE_API_VERSION,
  MAX_UI_ARCHIVE,
  type OtaManifest,
  otaManifest,
  otaSignedText,
  UI_BLOCK_SIZE,
} from "@zundra/protocol/ui-bundle";
import { sha256 } from "@zundra/system/sha256";
import { type PageFileSet, packPages } from "./archive.ts";
import { contentBlocks, fixedBlocks } from "./blocks.ts";
import { digestOfPages } from "./pages-digest.ts";

/** Whose pages are taken, and from where. */
export interface ReleaseSource {
  /** Of the host: scheme and name alone. */
  origin: string;
  channel: string;
  publicKey: KeyObject;
}

/** From PEM, or from Base64 of the SPKI form. */
export function releaseKey(text: string): KeyObject {
  const key = text.startsWith("-----")
    ? createPublicKey(text)
    : createPublicKey({ key: Buffer.from(text, "base64"), format: "der", type: "spki" });
  if (key.asymmetricKeyType !== "ed25519") throw new Error("Invalid UI release key");
  return key;
}

/** Gives a manifest that our key has signed, and that leads to nobody else. Fails for any other value. */
export function verifyManifest(value: unknown, source: ReleaseSource): OtaManifest {
  const manifest = otaManifest.parse(value);
  const signature = Buffer.from(manifest.signatureEd25519, "base64");
  const text = Buffer.from(otaSignedText(manifest));
  const isOurs = verify(null, text, source.publicKey, signature);
  if (manifest.channel !== source.channel || !isOurs) {
    throw new Error("UI release signature rejected");
  }
  const address = new URL(manifest.archiveUrl);
  const isPlain = address.href === address.origin + address.pathname;
  const isOnHost =
    address.origin === source.origin && address.pathname.startsWith(`/ui/${source.channel}/`);
  if (!isPlain || !isOnHost || manifest.archiveSize > MAX_UI_ARCHIVE) {
    throw new Error("Invalid signed UI archive location");
  }
  return manifest;
}

const json = (value: unknown) => Buffer.from(JSON.stringify(value));

export interface NewRelease {
  version: string;
  channel: string;
  origin: string;
  /** Of a hundred computers. */
  rollout: number;
  /** The private key, as PEM. */
  key: string;
}

/** All that a host has to serve, by its path there. The manifest is the last: until it is there, nobody asks for the rest. */
export function makeRelease(files: PageFileSet, release: NewRelease): Map<string, Buffer> {
  const archive = packPages(files);
  if (archive.length > MAX_UI_ARCHIVE) throw new Error("The pages are too large to be published.");
  const archiveSha256 = sha256(archive);
  const path = `/ui/${release.channel}/${release.version}.tar.gz`;
  const unsigned = {
    bundleVersion: release.version,
    channel: release.channel,
    bridgeApiVersion: BRIDGE_API_VERSION,
    archiveUrl: release.origin + path,
    archiveSize: archive.length,
    archiveSha256,
    filesSha256: digestOfPages(files),
    rolloutPercentage: release.rollout,
    signatureEd25519: "",
  };
  const text = Buffer.from(otaSignedText(otaManifest.parse(unsigned)));
  const signature = sign(null, text, createPrivateKey(release.key)).toString("base64");
  return new Map([
    [path, archive],
    [
      `${path}.blockmap2.json`,
      json({
        version: 2,
        algorithm: "gear32-8k-32k-128k",
        archiveSha256,
        blocks: contentBlocks(archive),
      }),
    ],
    [
      `${path}.blockmap.json`,
      json({
        version: 1,
        archiveSha256,
        blockSize: UI_BLOCK_SIZE,
        blocks: fixedBlocks(archive).map((block) => block.sha256),
      }),
    ],
    [`/ui/${release.channel}/ui-manifest.json`, json({ ...unsigned, signatureEd25519: signature })],
  ]);
}
