import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { searchFailureText, toolFailureText } from "./tool-failures.ts";

test.each([
  ["read_file", "ENOENT", "feedback.readMissing.body"],
  ["view_image", { content: [{ type: "text", text: "boom" }] }, "feedback.readFailed.body"],
  ["web_search", "No search results", "feedback.searchNoResults.body"],
  ["read_url", "boom", "feedback.webFailed.body"],
  [
    "edit_image",
    { structuredContent: { error: { httpStatus: 402 } } },
    "feedback.toolCreditsImage.body",
  ],
  ["read_url", "[zundra:web-blocked]", "feedback.webBlocked.body"],
])("why %s failed with %j", (tool, result, key) => {
  expect(toolFailureText(result, t, tool)).toBe(t(key));
});

const search = { tool: "mcp__zundra_tools__web_search", arguments: { query: "a" } };

test.each([
  [search, { httpStatus: 504 }, undefined, "feedback.searchTimeout.body"],
  [search, { httpStatus: 504 }, "lookup", "search.mediaLinkTimeout"],
  [
    search,
    { httpStatus: 503, code: "search-cancelled" },
    undefined,
    "feedback.searchUpstreamFailed.body",
  ],
  [{ tool: "search_images" }, { httpStatus: 402 }, undefined, "search.imageSearchUnavailable"],
  [search, { code: "unsupported-audio-kind" }, "audio", "search.mediaPlatformUnavailable"],
  [{ ...search, error: "boom" }, null, "video", "search.mediaFailed"],
  [{ tool: "search_places", error: "boom" }, null, undefined, "feedback.placesFailed.body"],
  [{ ...search, error: "fetch failed" }, null, undefined, "feedback.network.body"],
  [
    { tool: "web_search", error: "[zundra:search-query-count]" },
    null,
    undefined,
    "feedback.searchQueryMissing.body",
  ],
])("why the search %j failed with %j", (item, error, mode, key) => {
  expect(searchFailureText(item, error, t, mode)).toBe(t(key));
});

test("a search with too many queries says how many there may be", () => {
  const asked = { ...search, arguments: { query: "a", queries: ["b", "c", "d"] } };
  expect(searchFailureText(asked, null, t)).toBe(
    t("feedback.searchQueryLimit.body", { count: 4, max: 3 }),
  );
});
