import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { Page } from "playwright-core";

const axe = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

interface Where {
  /** A selector of all that is checked; otherwise the whole page. */
  within?: string;
  /** Rules that don't hold here. */
  except?: readonly string[];
}

interface AxeResult {
  violations: { id: string; nodes: { html: string; failureSummary: string }[] }[];
}

/** What keeps somebody from using a page: each rule, with where it is broken. Frames are left out. */
export async function accessibilityProblems(
  page: Page,
  { within = "html", except = [] }: Where = {},
): Promise<string[][]> {
  // To read it takes a page longer than many checks do.
  if (await page.evaluate("typeof axe === 'undefined'")) await page.evaluate(axe);
  // Colours are compared when they have come to rest; what tells of work never does.
  await page.evaluate(`Promise.allSettled(
    document.getAnimations()
      .filter(({ playState }) => playState === "running")
      .filter(({ effect }) => effect.getComputedTiming().endTime < Infinity)
      .map(({ finished }) => finished),
  ).then(() => {})`);
  const options = {
    iframes: false,
    resultTypes: ["violations"],
    // No rule that holds here needs all style sheets to be read anew.
    preload: false,
    rules: Object.fromEntries(except.map((rule) => [rule, { enabled: false }])),
  };
  const { violations } = await page.evaluate<AxeResult>(
    `axe.run(${JSON.stringify(within)}, ${JSON.stringify(options)})`,
  );
  return violations.map(({ id, nodes }) => [
    id,
    ...nodes.map(({ html, failureSummary }) => `${html}\n${failureSummary}`),
  ]);
}
