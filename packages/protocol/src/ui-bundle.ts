import * as z from "zod/mini";
import { settings } from "./settings.ts";

/** The page API's `bridgeApiVersion`: what newer pages may rely on. */
export const BRIDGE_API_VERSION = 1;

/** Whether the pages of a bundle work with a program whose page API has this version. */
export function supportsBridge(
  manifest: { bridgeApiVersion: number },
  version: number = BRIDGE_API_VERSION,
): boolean {
  return manifest.bridgeApiVersion <= version;
}

/** Proves that newer pages come from us; without it pages are never replaced. */
export const UI_RELEASE_PUBLIC_KEY = settings.releases.pageBundleKey;

/** The longest archive of pages, in bytes. Cut into the smallest blocks it still has no more than 8,193. */
export const MAX_UI_ARCHIVE = 64 * 1024 * 1024;

/** Three numbers, with or without a name: it is also the name of a folder. */
const version = z
  .string()
  .check(
    z.maxLength(64),
    z.regex(/^(?:0|[1-9]\d{0,8})(?:\.(?:0|[1-9]\d{0,8})){2}(?:-[\da-zA-Z]+(?:\.[\da-zA-Z]+)*)?$/),
  );

/** Fails for a text that is no version of pages. */
export const checkUiVersion = (text: unknown): string => z.parse(version, text);
export const uiVersionSchema = version;

const digest = z.string().check(z.regex(/^[\da-f]{64}$/));

/** What is published beside new pages. Later releases may tell more, which the signature covers, too. */
export const otaManifest = z.looseObject({
  bundleVersion: version,
  channel: z.string(),
  /** The page API that they need at least. */
  bridgeApiVersion: z.int().check(z.minimum(1)),
  archiveUrl: z.url(),
  archiveSize: z.int().check(z.minimum(1)),
  archiveSha256: digest,
  /** Of the files in it, with their names: whoever has them unpacked need not unpack it again to prove them. */
  filesSha256: digest,
  /** How many of a hundred computers take them. */
  rolloutPercentage: z.int().check(z.minimum(0), z.maximum(100)),
  signatureEd25519: z.string(),
});
export type OtaManifest = z.infer<typeof otaManifest>;

/** What the signature covers: all other fields, in the order of their names. */
export function otaSignedText(manifest: OtaManifest): string {
  const fields = Object.entries(manifest).filter(([name]) => name !== "signatureEd25519");
  return JSON.stringify(fields.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}

/** The two maps of an archive tell which of its blocks are known already. */
export const contentMapSchema = z.object({
  version: z.literal(2),
  algorithm: z.literal("gear32-8k-32k-128k"),
  archiveSha256: digest,
  blocks: z
    .array(
      z.strictObject({ size: z.int().check(z.minimum(1), z.maximum(128 * 1024)), sha256: digest }),
    )
    .check(z.maxLength(8193)),
});
export const UI_BLOCK_SIZE = 64 * 1024;
export const fixedMapSchema = z.object({
  version: z.literal(1),
  archiveSha256: digest,
  blockSize: z.literal(UI_BLOCK_SIZE),
  blocks: z.array(digest),
});
