import { expect, test } from "vitest";
import { rasterMime } from "./raster-mime.ts";

test.each([
  ["image/png", "89504e470d0a1a0a"],
  [undefined, "89504e470d0a1a"],
  ["image/jpeg", "ffd8ff"],
  ["image/gif", "474946383961"],
  [undefined, "474946383861"],
  ["image/webp", "524946460d0a0d0a57454250"],
  [undefined, "524946460d0a0d0a57415645"],
  [undefined, ""],
])("the type %s is told from the content %s", (type, digits) => {
  expect(rasterMime(Buffer.from(digits, "hex"))).toBe(type);
});
