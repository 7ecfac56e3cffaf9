import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { DesktopDailyVignetteCache, type VignetteBrief } from "./daily-vignette.ts";
import type { Fetch } from "./network/system-fetch.ts";

const record = (date: string, changes: object = {}) => ({
  format: 2,
  date,
  themeId: "boats",
  title: "Boats",
  caption: "Two boats.",
  glowTone: "sage",
  lightWebpB64: "bGlnaHQ=",
  darkWebpB64: "ZGFyaw==",
  ...changes,
});

interface Day {
  now?: string;
  brief?: VignetteBrief;
  /** What is different in the answer of the first origin; the second answers well. */
  first?: object | number;
}

function openCache({ now = "2027-03-26T09:00", brief, first = {} }: Day = {}) {
  const folder = join(mkdtempSync(join(tmpdir(), "zundra-vignette-")), "daily-vignettes");
  onTestFinished(() => rmSync(join(folder, ".."), { recursive: true }));
  const asked: string[] = [];
  const fetchImpl = (async (address: string) => {
    asked.push(address);
    if (address.startsWith("https://one.test") && typeof first === "number") {
      return new Response("", { status: first });
    }
    const date = new URL(address).searchParams.get("date")!;
    const changes = address.startsWith("https://one.test")
      ? (first as object)
      : { title: "Second" };
    return Response.json({ vignette: record(date, changes) });
  }) as Fetch;
  const cache = new DesktopDailyVignetteCache(folder, {
    fetchImpl,
    now: () => new Date(now),
    ...(brief && { expectedBrief: () => brief }),
  });
  const onUpdated = vi.fn<() => void>();
  const get = (date?: string) =>
    cache.getResolved(date, ["", "https://one.test/", "https://two.test"], onUpdated);
  return { folder, asked, get, onUpdated };
}

test("a day's picture is fetched once, for everybody, and kept for two weeks", async () => {
  const { folder, asked, get, onUpdated } = openCache();
  mkdirSync(folder, { mode: 0o700 });
  const kept = ["2027-03-12.json", "notes.json", "2027-02-30.json"];
  for (const name of [...kept, "2027-03-11.json"]) writeFileSync(join(folder, name), "{}");
  const [vignette, other] = await Promise.all([get(), get("2027-02-30")]);
  expect(vignette).toMatchObject({
    date: "2027-03-26",
    lightSrc: "data:image/webp;base64,bGlnaHQ=",
    source: "cloud",
  });
  expect(other).toBe(vignette);
  expect(await get("2027-03-26")).toEqual(vignette);
  expect(asked).toEqual(["https://one.test/v1/daily-vignette?date=2027-03-26"]);
  expect(onUpdated).toHaveBeenCalledOnce();
  expect(readdirSync(folder).toSorted()).toEqual([...kept, "2027-03-26.json"].toSorted());
});

test.each([
  ["17:59", 1],
  ["18:00", 2],
])("at %s, the pictures of %i days are there", async (time, days) => {
  const { folder, get } = openCache({ now: `2027-03-31T${time}` });
  await get();
  await get();
  await vi.waitFor(() => expect(readdirSync(folder)).toHaveLength(days));
});

const brief = { themeId: "boats", title: "Ships", caption: "Our words.", glowTone: "amber" };

test.each<[string, Day, object]>([
  ["that fails", { first: 500 }, { title: "Second" }],
  ["of an older format", { first: { format: 1 } }, { title: "Second" }],
  ["of another day", { first: { date: "2027-03-25" } }, { title: "Second" }],
  ["without a picture", { first: { darkWebpB64: "" } }, { title: "Second" }],
  ["without end", { first: { more: "x".repeat(17 * 1024 * 1024) } }, { title: "Second" }],
  ["about something else", { first: { themeId: "cats" }, brief }, { title: "Ships" }],
  ["in other words", { brief }, { caption: "Our words.", glowTone: "amber" }],
])("an answer %s", async (_name, day, expected) => {
  const { get } = openCache(day);
  expect(await get()).toMatchObject(expected);
});
