/** What images begin with, in hexadecimal digits. */
const signatures = [
  ["image/png", /^89504e470d0a1a0a/],
  ["image/jpeg", /^ffd8ff/],
  ["image/gif", /^474946383[79]61/],
  ["image/webp", /^52494646.{8}57454250/],
] as const;

export type RasterMime = (typeof signatures)[number][0];

/** The type of an image by its content; nothing for anything else. */
export function rasterMime(bytes: Uint8Array): RasterMime | undefined {
  const start = Buffer.from(bytes.subarray(0, 12)).toString("hex");
  return signatures.find(([, signature]) => signature.test(start))?.[0];
}
