import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PageFiles } from "./page-files.ts";

const home = mkdtempSync(join(tmpdir(), "page-files-"));
const files = new PageFiles({ app: join(home, "pages"), other: join(home, "pages-2") });

beforeAll(() => {
  mkdirSync(join(home, "pages/a b"), { recursive: true });
  writeFileSync(join(home, "pages/a b/ü#.html"), "page");
  writeFileSync(join(home, "secret"), "secret");
  symlinkSync(join(home, "secret"), join(home, "pages/link.html"));
});
afterAll(() => rmSync(home, { recursive: true }));

test("a file has an address that leads back to it", async () => {
  const file = join(home, "pages/a b/ü#.html");
  const address = files.addressOf(file, { chat: "1&2" });
  expect(address).toBe("https://app.zundra.invalid/app/a%20b/%C3%BC%23.html?chat=1%262");
  expect(files.fileOf(`${address}#part`)).toBe(file);
  expect(await files.read(address)).toEqual({
    type: "text/html; charset=utf-8",
    data: Buffer.from("page"),
  });
  expect(() => files.addressOf(join(home, "secret"))).toThrow("in no folder with pages");
  files.add("new", join(home, "pages/a b"));
  files.add("app", home);
  expect(files.fileOf("https://app.zundra.invalid/new/x.html")).toBe(
    join(home, "pages/a b/x.html"),
  );
  expect(files.fileOf(address)).toBe(file);
});

test.each([
  "/app/..%2fsecret",
  "/app/%2e%2e%2fsecret",
  "/app/a%20b/..%2f..%2f..%2fsecret",
  "/app/..%2fpages-2%2fx",
  "/app/link.html",
  "/app/a%20b",
  "/app/%00",
  "/app/%ff",
  "/app",
  "/secret",
])("nothing is served from elsewhere: %s", async (path) => {
  expect(await files.read(`https://app.zundra.invalid${path}`)).toBeUndefined();
});
