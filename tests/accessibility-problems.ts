import { AxeBuilder } from "@axe-core/playwright";
import type { Page } from "playwright-core";

/** What keeps somebody from using a page without foreign frames: each rule, with where it is broken. */
export async function accessibilityProblems(page: Page): Promise<string[][]> {
  // Reading every style sheet anew and reporting in a page of its own take longer than all checks.
  const { violations } = await new AxeBuilder({ page })
    .setLegacyMode(true)
    .options({ resultTypes: ["violations"], preload: false })
    .analyze();
  return violations.map(({ id, nodes }) => [id, ...nodes.map(({ html }) => html)]);
}
