import { expect, test } from "vitest";
import { injectChartViewType } from "./chart-view-type.ts";

const current = (json: string) => `<script id="zundra-chart-spec" type="a">${json}</script>`;
const old = (json: string) =>
  `<canvas id='chart-canvas'></canvas>const spec = ${json}; const palette = [];`;

test.each([
  [
    "the view of a chart",
    current('{"title":"a <b> $& c"}'),
    current(String.raw`{"title":"a \u003cb> $& c","viewType":"line"}`),
  ],
  ["that of an older page", old('{"a":{"b":1}}'), old('{"a":{"b":1},"chartType":"line"}')],
  ["nothing where the chart can't be read", current("{broken"), current("{broken")],
  [
    "nothing in other pages",
    "const spec = {}; const palette = 1",
    "const spec = {}; const palette = 1",
  ],
])("sets %s", (_, html, expected) => {
  expect(injectChartViewType(html, "line")).toBe(expected);
  expect(injectChartViewType(html, undefined)).toBe(html);
});
