import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { injectZundraMedia } from "./media-injection.ts";
import { loadMedia, saveMedia } from "./media-registry.ts";
import {
  captureZundraImage,
  captureZundraMedia,
  validateZundraMedia,
  zundraMediaResource,
} from "./media.ts";

const megabyte = 1024 * 1024;

let root: string;
let home: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-media-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
  home = join(root, "home");
  mkdirSync(home);
});

function file(name: string, content: string | number): string {
  const path = join(root, name);
  writeFileSync(path, typeof content === "string" ? content : "");
  if (typeof content === "number") truncateSync(path, content);
  return path;
}

test("a kept file is what it was, whatever becomes of the user's", async () => {
  const path = file("a.pdf", "one");
  const media = await captureZundraMedia(path, "application/pdf", "a.pdf", home);
  file("a.pdf", "two");
  expect(await captureZundraMedia(file("b.pdf", "one"), "application/pdf", "a.pdf", home)).toEqual(
    media,
  );
  expect(readdirSync(join(home, ".zundra-inputs"))).toEqual([`${media.sha256}.pdf`]);
  expect(statSync(media.path).mode & 0o777).toBe(0o400);

  await saveMedia(home, { resources: [], nativeAssets: [media] });
  expect(await loadMedia(home, [])).toEqual({ resources: [], nativeAssets: [media] });
  chmodSync(media.path, 0o600);
  writeFileSync(media.path, "two");
  const lost: string[] = [];
  const onLost = (name: string) => lost.push(name);
  expect(await loadMedia(home, [], onLost)).toEqual({ resources: [], nativeAssets: [] });
  expect(lost).toEqual(["a.pdf"]);
  // The user attaches it again.
  await captureZundraMedia(file("b.pdf", "one"), "application/pdf", "a.pdf", home);
  expect((await loadMedia(home, [])).nativeAssets).toEqual([media]);
  const elsewhere = { ...media, path };
  await expect(validateZundraMedia(elsewhere, home)).rejects.toThrow("uses an unknown format");
});

test.each([
  ["of an unknown kind", () => file("a.bmp", "a"), "image/bmp", "is not supported"],
  ["that is too large", () => file("a", 24 * megabyte + 1), "video/mp4", "changed before"],
  [
    "behind a linked folder",
    () => {
      mkdirSync(join(root, "real"));
      symlinkSync("real", join(root, "link"));
      return file("link/a.png", "a");
    },
    "image/png",
    "changed before",
  ],
])("a file %s is not kept", async (_what, make, type, message) => {
  await expect(captureZundraMedia(make(), type, "a", home)).rejects.toThrow(message);
});

const image = (size: number, type: string) =>
  captureZundraImage(Buffer.alloc(size), type, "a", home);

test("an image of a tool may be larger, and must be one", async () => {
  await expect(image(36 * megabyte, "image/png")).resolves.toBeDefined();
  await expect(image(36 * megabyte + 1, "image/png")).rejects.toThrow("Unsupported image input.");
  await expect(image(1, "application/pdf")).rejects.toThrow("Unsupported image input.");
});

const textOf = (request: object) => Buffer.from(JSON.stringify(request));
const user = (...parts: object[]) => ({ role: "user", parts });

test("a request to the model has the files that its texts name", async () => {
  const resources = await Promise.all(
    ["a", "b"].map((name) => zundraMediaResource(file(name, name), "application/pdf")),
  );
  const [a, b] = resources.map(({ token }) => token);
  const model = { role: "model", parts: [{ text: a }] };
  const body = textOf({ contents: [user({ text: `${b}, ${a}`, more: 1 }, { text: "c" }), model] });
  file("b", "changed");
  const sent: unknown = JSON.parse((await injectZundraMedia(body, resources)).toString());
  expect(sent).toEqual({
    contents: [
      user(
        { text: "[attached media], [attached media]", more: 1 },
        { inlineData: { mimeType: "application/pdf", data: Buffer.from("a").toString("base64") } },
        { text: expect.stringContaining("is unavailable or has changed") as string },
        { text: "c" },
      ),
      model,
    ],
  });
  const other = textOf({ contents: [user({ text: "ZUNDRA_ATTACHMENT_" })] });
  expect(await injectZundraMedia(other, resources)).toBe(other);
});

test("a request takes only so much, and only from the chat's folders", async () => {
  const resource = await zundraMediaResource(file("a", 20 * megabyte), "video/mp4");
  const message = user({ text: resource.token });
  const body = textOf({ contents: [message, message, message] });
  const sent = JSON.parse((await injectZundraMedia(body, [resource])).toString()) as {
    contents: { parts: object[] }[];
  };
  const kinds = sent.contents.map(({ parts }) => Object.keys(parts[1]!)[0]);
  expect(kinds).toEqual(["inlineData", "inlineData", "text"]);

  await saveMedia(home, { resources: [resource], nativeAssets: [] });
  expect((await loadMedia(home, [root])).resources).toEqual([resource]);
  expect((await loadMedia(home, [home])).resources).toEqual([]);
});
