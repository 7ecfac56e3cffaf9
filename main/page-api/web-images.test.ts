import { expect, test } from "vitest";
import { webDouble } from "../../tests/doubles/web-double.ts";
import { readWebImage } from "./web-images.ts";

const png = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");
const large = Buffer.concat([png, Buffer.alloc(10_000_000)]);
const avif = Buffer.from("\0\0\0\u001cftypavif\0\0\0\0", "latin1");
const { web } = webDouble({
  "https://a.test/photo": { type: "text/plain", body: png },
  "https://a.test/small": { type: "image/avif", body: avif },
  "https://a.test/large": { type: "image/png", body: large },
  "https://a.test/page": { type: "image/png", body: "<html>Sign in</html>" },
});

test("a picture of the web is told by its content, and nothing else is given to pages", async () => {
  expect(await readWebImage(web, "https://a.test/photo")).toEqual({
    bytes: png,
    type: "image/png",
  });
  expect((await readWebImage(web, "https://a.test/small")).type).toBe("image/avif");
  expect((await readWebImage(web, "https://a.test/large")).bytes).toHaveLength(large.length);
  for (const name of ["page", "gone"]) {
    await expect(readWebImage(web, `https://a.test/${name}`)).rejects.toThrow("image");
  }
});
