import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { chartPage } from "./chart-page.ts";
import { chartSpecFrom } from "./chart-spec.ts";
import { standaloneChart } from "./standalone-chart.ts";

test("a saved chart brings its library along, before the script that draws", async () => {
  const spec = chartSpecFrom({ labels: ["a"], datasets: [{ data: [1] }] })!;
  const page = await standaloneChart(chartPage(spec));
  const [library = "", drawing] = Array.from(
    page.matchAll(/<script>([^]*?)<\/script>/g),
    ([, script]) => script,
  );
  expect(runInNewContext(`${library}; typeof Chart`)).toBe("function");
  expect(drawing).toContain("new Chart(");
  expect(page).not.toMatch(/<script[^>]*\ssrc=/);
});
