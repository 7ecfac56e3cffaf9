import type { TurnItem } from "@zundra/protocol/records/turn";
import { settings } from "@zundra/protocol/settings";
import { afterEach, expect, test, vi } from "vitest";
import {
  collectTurnSources,
  resolveSearchReferences,
  resolveSharedSources,
  SourceTitles,
  sourceTextForTurn,
} from "./source-references.ts";

afterEach(() => void vi.useRealTimers());

const link = (name: string) =>
  `https://${settings.google.redirectHost}/grounding-api-redirect/${name}`;
const page = "https://example.com/page";
const search = (...sources: object[]) => ({ type: "webSearch", result: { sources } });

test("links of search results become the addresses that the turn names, where these agree", () => {
  const showText = sourceTextForTurn([
    search(
      { groundingUrl: link("a"), url: page },
      { url: link("b"), resolvedUrl: page },
      { url: link("b"), resolvedUrl: `${page}2` },
      { url: link("c"), resolvedUrl: "http://localhost/" },
    ),
    { type: "userMessage", result: { url: link("d"), resolvedUrl: page } },
  ]);
  const shown = showText(
    `See [1](${link("a")}), ${link("a")}. ${link("b")} ${link("c")} ${link("d")}`,
  );
  expect(shown).toBe(`See [1](${page}), ${page}. ${link("b")} ${link("c")} ${link("d")}`);
});

test("titles are looked up for what was found alone, and once an hour", async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  const titles = new SourceTitles((url) => {
    asked.push(url);
    return url === page ? Promise.resolve("Title") : Promise.reject(new Error("Gone"));
  });
  const gone = "https://example.com/gone";
  const [own, madeUp] = ["https://b.com/", "https://evil.example/?d=KEY"];
  const items = [
    search({ url: page }, { uri: gone }),
    { type: "userMessage", text: own },
    { type: "mcpToolCall", tool: "read_url", arguments: { url: madeUp }, status: "declined" },
  ];
  const turns = [{ items: items as TurnItem[] }];
  const resolve = () => titles.resolveSourceTitles([page, page, gone, own, madeUp], turns);
  const found = [{ url: page, title: "Title" }, { url: gone }];
  expect(await Promise.all([resolve(), resolve()])).toEqual([found, found]);
  vi.advanceTimersByTime(121_000);
  await resolve();
  vi.advanceTimersByTime(3_600_000);
  await resolve();
  expect(asked).toEqual([page, gone, gone, page, gone]);
  expect(await titles.resolveSourceTitles([page, link("a")], turns)).toEqual([]);
});

test("only links of search results are followed, and only to public pages", async () => {
  const answers: Record<string, string> = { [link("a")]: page, [link("b")]: "http://10.0.0.1/" };
  const resolve = (url: string) => Promise.resolve(answers[url] ?? url);
  expect(await resolveSearchReferences([link("a"), link("b"), link("a")], resolve)).toEqual([
    { originalUrl: link("a"), url: page, resolved: true },
    { originalUrl: link("b"), url: link("b"), resolved: false },
  ]);
  await expect(resolveSearchReferences([link("a"), page], resolve)).rejects.toThrow(
    "Only Google search citation references can be resolved here.",
  );
});

test("readers elsewhere get the pages behind the links, and only what searches found", async () => {
  const text = `[1](${link("a")}) [2](${link("b")})`;
  const items = [
    { id: "1", type: "webSearch", results: [{ url: link("a"), title: "A" }, { url: page }] },
    { id: "2", type: "mcpToolCall", tool: "read_mail", result: { url: "https://b.com/private" } },
    { id: "3", type: "agentMessage", text },
  ];
  const show = await resolveSharedSources([{ items }], async (url) =>
    url === link("a") ? `${page}2` : url,
  );
  const showText = sourceTextForTurn(items);
  expect(show(text, showText)).toBe(`[1](${page}2) [2](${link("b")})`);
  expect(collectTurnSources(items, (url) => show(url, showText))).toEqual([
    { url: `${page}2`, title: "A" },
    { url: page },
  ]);
});
