import "fake-indexeddb/auto";
import { IDBFactory } from "fake-indexeddb";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ImageCache, sniffImageType } from "./image-cache.ts";

const png = "data:image/png;base64,";
const artifact = (name: number | string) => `.zundra-artifacts/${name}.png`;
let images: ImageCache;
beforeEach(() => {
  vi.stubGlobal("indexedDB", new IDBFactory());
  images = new ImageCache("ada", ".blobs.zundra.test");
});
afterEach(() => {
  images.close();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.for([
  ["zundra-attachment:0b9d5b4e-6a0e-4c5e-9f57-0c5a4b1d2e3F", png, true],
  [` ./${artifact("chart")} `, png, true],
  ["https://example.org/a.png", png, false],
  ["zundra-attachment:a", png, false],
  ["images/a.png", png, false],
  [artifact("a"), "data:image/svg+xml;base64,", false],
  [artifact("a"), png + "A".repeat(9 * 1024 * 1024), false],
] as const)("%s is kept: %#", async ([reference, dataUrl, isKept]) => {
  await images.put("chat", reference, dataUrl);
  expect(await images.get("chat", reference)).toBe(isKept ? dataUrl : undefined);
  expect(await images.get("other", reference)).toBeUndefined();
});

test("the picture that was looked at longest ago goes first", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  for (let index = 0; index < 100; index += 1) {
    vi.setSystemTime(index);
    await images.put("chat", artifact(index), png);
  }
  vi.setSystemTime(100_000);
  await images.get("chat", artifact(0));
  await images.put("chat", artifact("new"), png);
  const kept = await Promise.all(
    [0, 1, 2, "new"].map((name) => images.get("chat", artifact(name))),
  );
  expect(kept).toEqual([png, undefined, png, png]);
});

test("pictures are fetched from the user's own place alone", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const own = "https://ab.blobs.zundra.test/zundra-workspaces/tenants/ada/cas/00/00";
  const bytes = Buffer.from("GIF89a");
  const fetching = vi.fn<(address: string) => Promise<Response>>(async () => new Response(bytes));
  vi.stubGlobal("fetch", fetching);
  const warm = (address: string) => images.warm("chat", artifact("a"), address);
  const warming = [
    warm(own.replace("ada", "eve")),
    warm(own.replace("zundra.test", "evil.test")),
    warm(own.replace("https", "http")),
    warm(own),
    warm(own),
  ];
  await vi.advanceTimersByTimeAsync(250);
  await Promise.all(warming);
  expect(fetching.mock.calls.map(([address]) => address)).toEqual([own]);
  const kept = `data:image/gif;base64,${bytes.toString("base64")}`;
  expect(await images.get("chat", artifact("a"))).toBe(kept);
});

test.for([
  ["RIFF....WEBP", "image/png", "image/webp"],
  ["....ftypavis", "", "image/avif"],
  ["?", "image/PNG; q=1", "image/png"],
  ["?", "image/svg+xml", undefined],
])("%s as %s is %s", ([bytes, told, type]) => {
  expect(sniffImageType(Buffer.from(bytes!), told!)).toBe(type);
});
