import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { chartPage } from "./chart-page.ts";
import { chartSpecFrom } from "./chart-spec.ts";

const read = (path: string) => readFileSync(new URL(`../${path}`, import.meta.resolve("chart.js")));

test("a saved chart fetches the very library that the program has", () => {
  const page = chartPage(chartSpecFrom({ labels: ["a"], datasets: [{ data: [1] }] })!);
  const [, version, file, hash] =
    /npm\/chart\.js@([\d.]+)\/(\S+)" integrity="sha384-([^"]+)"/.exec(page) ?? [];
  expect(JSON.parse(read("package.json").toString())).toMatchObject({ version });
  expect(
    createHash("sha384")
      .update(read(String(file)))
      .digest("base64"),
  ).toBe(hash);
});
