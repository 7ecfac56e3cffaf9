import { chartPage } from "@zundra/gateway/generation/chart-page";
import { type ChartInput, chartSpecFrom } from "@zundra/gateway/generation/chart-spec";
import { standaloneChart } from "@zundra/gateway/generation/standalone-chart";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** How much of each chart is painted, and what stands in the place of one that isn't there. */
async function drawn(input: ChartInput) {
  const page = await browser.newPage();
  await page.setContent(await standaloneChart(chartPage(chartSpecFrom(input)!)));
  await page.waitForTimeout(400);
  const found = await page.evaluate(() =>
    [...document.querySelectorAll("figure")].map((figure) => {
      const canvas = figure.querySelector("canvas");
      if (!canvas) return figure.textContent;
      const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
      let painted = 0;
      // Only what is coloured counts: axes and their words are grey.
      for (let at = 0; at < data.length; at += 4) {
        const [red = 0, , blue = 0, alpha = 0] = data.subarray(at, at + 4);
        if (alpha > 50 && Math.abs(red - blue) > 40) painted += 1;
      }
      return painted;
    }),
  );
  await page.close();
  return found;
}

const data = { labels: ["a", "b"], datasets: [{ label: "One", data: [3, 5] }] };
const days = ["2027-01-04", "2027-01-11", "2027-02-01"];
const timed = { scales: { x: { type: "time" } } };

test.each<[string, ChartInput]>([
  ["bars", data],
  ["figures as texts", { ...data, datasets: [{ data: ["1,200", "$ 900"] }] }],
  ["dates", { chartType: "line", labels: days, datasets: [{ data: [1, 5, 2] }], options: timed }],
  [
    "points in time",
    {
      chartType: "scatter",
      datasets: [{ data: days.map((x, y) => ({ x, y: y + 1 })), pointRadius: 9 }],
      options: { scales: { x: { type: "time", time: { unit: "week" } } } },
    },
  ],
  ["bars that lie", { ...data, chartType: "horizontalBar" }],
  ["bars on bars", { ...data, chartType: "stacked bar" }],
  [
    "figures beside a callback",
    { ...data, options: { scales: { y: { ticks: { callback: "v => v" } } } } },
  ],
])("%s are drawn", async (_what, input) => {
  const [painted] = await drawn({ unit: "€", ...input });
  expect(painted).toBeGreaterThan(300);
});

test("a chart that can't be drawn leaves the others alone, and says so", async () => {
  const options = { scales: { x: { type: "time", time: { unit: "second" } } } };
  const [first, second] = await drawn({ panels: [{ ...data, labels: days, options }, data] });
  expect(first).toContain("This chart can't be drawn.");
  expect(second).toBeGreaterThan(300);
});

test.each<[string, ChartInput]>([
  ["There are bar, line", { ...data, chartType: "heatmap" }],
  ["must be numbers", { ...data, datasets: [{ data: ["1.2k"] }] }],
  ["must be dates", { ...data, options: timed }],
])("%s is said of what can't be drawn", (words, input) => {
  expect(() => chartSpecFrom(input)).toThrow(words);
});
