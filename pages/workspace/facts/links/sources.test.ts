import { settings } from "@zundra/protocol/settings";
import { expect, test, vi } from "vitest";
import { BatchLookup } from "./batch-lookup.ts";
import { sourceAddress, sourceHostLabel } from "./source-labels.ts";
import { recordRedirect, resolveSourceUrl } from "./source-redirects.ts";
import type { SourceApi } from "./source-redirects.ts";
import { cleanSourceTitle, resolveRedirectsForCopy } from "./source-text.ts";
import { cachedSourceTitle, fetchSourceTitles, setSourceTitles } from "./source-titles.ts";

type Ask = ConstructorParameters<typeof BatchLookup<number>>[0]["ask"];
type SourceTitles = NonNullable<NonNullable<SourceApi["browser"]>["sourceTitles"]>;

const redirect = (id: string | number) =>
  `https://${settings.google.redirectHost}/grounding-api-redirect/${id}`;

const redirects = new Map<string, string | undefined>();
recordRedirect(redirects, redirect("a"), "https://example.org/tides");
recordRedirect(redirects, redirect("b"), "https://example.org/one");
recordRedirect(redirects, redirect("b"), "https://example.org/two");
recordRedirect(redirects, redirect("c"), "javascript:alert(1)");

test.each([
  [`See ${redirect("a")}.`, "See https://example.org/tides."],
  [`See ${redirect("x")}, too`, "See Source unavailable too"],
  [`As [tides](${redirect("x")} "Tides") go`, "As tides go"],
  [`[[1]](<${redirect("b")}>)`, "[1]"],
  [`[${redirect("c")}](${redirect("c")})`, "Source unavailable"],
  ["Nothing to do", "Nothing to do"],
])("%j becomes %j", (text, clean) => {
  expect(cleanSourceTitle(text, redirects)).toBe(clean);
});

test.each([
  ["How tides work", "https://www.example.org/a", "How tides work", "example.org"],
  ["www.example.org", "https://example.org/a", "example.org", ""],
  ["example.org · Tides", "https://example.org/a", "example.org", ""],
  ["\u0000PNG", "https://example.org/a", "example.org", ""],
  ["Source", redirect("a"), "Source", ""],
  [redirect("a"), redirect("a"), "Source", ""],
  ["Notes", "not an address", "Notes", ""],
])("the label %j of %j reads %j, %j", (label, address, title, detail) => {
  expect(sourceHostLabel(label, address)).toEqual({ title, detail });
});

test("an address is shown without what everyone knows", () => {
  expect(sourceAddress("https://www.example.org/a?b=c#d")).toBe("example.org/a?b=c#d");
  expect(sourceAddress("https://me:secret@example.org/")).toBe("");
});

test("redirects asked for together travel together, twelve at a time", async () => {
  const batches: number[] = [];
  const api: SourceApi = {
    browser: {
      resolveSources: async (addresses) => {
        batches.push(addresses.length);
        return addresses.map((originalUrl) => ({
          originalUrl,
          url: `https://example.org/${originalUrl.split("/").at(-1)}`,
          resolved: !originalUrl.endsWith("/7"),
        }));
      },
    },
  };
  const answers = await Promise.all(
    Array.from({ length: 13 }, (_, index) => resolveSourceUrl(api, redirect(index))),
  );
  expect(batches).toEqual([12, 1]);
  expect(answers[12]).toBe("https://example.org/12");
  expect(answers[7]).toBeUndefined();
  expect(resolveRedirectsForCopy(api, redirect(12), new Map())).toBe("https://example.org/12");
  expect(await resolveSourceUrl({}, redirect(1))).toBeUndefined();
});

test("a miss is asked again after five seconds or at once when wanted, a find after a quarter of an hour", async () => {
  let now = 0;
  const ask = vi.fn<Ask>(async (keys) =>
    keys[0] === "found" ? new Map([["found", 1]]) : Promise.reject(new Error("offline")),
  );
  const lookup = new BatchLookup<number>({ ask, now: () => now });
  const asked = async (key: string, again = false) => {
    ask.mockClear();
    await lookup.read(key, again);
    return ask.mock.calls.length > 0;
  };
  await asked("found");
  await asked("missing");
  now = 4_999;
  expect(await asked("missing")).toBe(false);
  expect(await asked("missing", true)).toBe(true);
  expect(await asked("found", true)).toBe(false);
  now = 900_000;
  expect(await asked("missing")).toBe(true);
  expect(await asked("found")).toBe(true);
});

test("only 256 answers are kept, and those that are shown", () => {
  const lookup = new BatchLookup<number>({ ask: async () => new Map() });
  const stop = lookup.subscribe("0", () => {});
  for (let index = 0; index < 300; index += 1) lookup.set(String(index), index);
  expect(lookup.known()).toHaveLength(256);
  expect([lookup.peek("0"), lookup.peek("1"), lookup.peek("299")]).toEqual([0, undefined, 299]);
  stop();
});

test("titles are asked chat by chat, and error pages have none", async () => {
  const sourceTitles = vi.fn<SourceTitles>(async (_chatId, addresses) =>
    addresses.map((url) => ({ url, title: url.endsWith("/b") ? "Just a moment..." : "Tides" })),
  );
  const api: SourceApi = { browser: { sourceTitles } };
  const read = (chat: string, path: string) =>
    fetchSourceTitles(api, chat, `https://example.org/${path}`);
  expect(await Promise.all([read("1", "a"), read("2", "a"), read("1", "b")])).toEqual([
    "Tides",
    "Tides",
    undefined,
  ]);
  expect(sourceTitles.mock.calls.map(([chat, { length }]) => [chat, length])).toEqual([
    ["1", 2],
    ["2", 1],
  ]);
  setSourceTitles(api, "1", "https://example.org/c", "404 Not Found");
  setSourceTitles(api, "1", "https://example.org/d", "Moon phases");
  expect(cachedSourceTitle(api, "1", "https://example.org/c")).toBeUndefined();
  expect(cachedSourceTitle(api, "1", "https://example.org/d")).toBe("Moon phases");
});
