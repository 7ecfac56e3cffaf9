import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openGallery, press } from "../kit/gallery-page.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());

/** Players of others and maps, as they would answer; and what they were asked for. */
async function standInForTheWeb(page: Page): Promise<string[]> {
  const requests: string[] = [];
  await page.context().route(/^https?:\/\/(?!gallery\.invalid\/)/, async (route) => {
    const { hostname, pathname } = new URL(route.request().url());
    requests.push(hostname + pathname);
    const isPicture = route.request().resourceType() === "image";
    if (isPicture) await route.abort();
    else await route.fulfill({ contentType: "text/html", body: player });
  });
  return requests;
}

/** Speaks as much of a film's player as its card needs, and shows what it is told. */
const player = `<!doctype html><p>Playing</p><script>
  addEventListener("message", ({ data }) => {
    const { event, func, args } = JSON.parse(data);
    if (event === "listening") parent.postMessage('{"event":"onReady"}', "*");
    else document.querySelector("p").textContent += " " + func + " " + args;
  });
</script>`;

test.each([
  ["light", "ltr", 1200],
  ["dark", "rtl", 400],
] as const)("every card can be used by everybody: %s, %s, %i px", async (theme, dir, width) => {
  const page = await openGallery(browser, { name: "cards", theme, dir, width, open: true });
  await standInForTheWeb(page);
  await page.getByText("Show all 8 places").waitFor();
  const wide = "element => element.scrollWidth > element.clientWidth + 1";
  const tooWide = `[...document.querySelectorAll(".conversation, .conversation > section")].filter(${wide}).map(({ id }) => id)`;
  expect(await page.evaluate(tooWide)).toEqual([]);

  expect(await accessibilityProblems(page)).toEqual([]);
  await page.context().close();
});

test("a film loads nothing but its picture until one wants it, and then goes where one says", async () => {
  const page = await openGallery(browser, { name: "cards" });
  const requests = await standInForTheWeb(page);
  const film = page.locator("[data-media-key='youtube:aaaaaaaaaaa']").last();
  await film.scrollIntoViewIfNeeded();
  await film.locator(".official-embed-facade").waitFor();
  await page.waitForTimeout(300);
  expect(requests.filter((address) => /youtube|vimeo/.test(address))).toEqual([]);

  const seek = (seconds: number) =>
    film.evaluate(
      (card, detail) => card.dispatchEvent(new CustomEvent("zundra:media-seek", { detail })),
      { seconds },
    );
  await film.getByRole("button").click();
  await page.locator("[data-media-key='youtube:aaaaaaaaaaa'][data-embed-state=ready]").waitFor();
  await seek(90);
  await film.frameLocator("iframe").getByText("seekTo 90,true playVideo").waitFor();

  const other = page.locator("[data-platform=vimeo]").last();
  await other.getByRole("button", { name: /3:20/ }).click();
  await expect.poll(() => other.locator("iframe").getAttribute("src")).toContain("#t=200s");
  await page.context().close();
});

test("a sound is played by keyboard, and goes on where it was when it comes back", async () => {
  const page = await openGallery(browser, { name: "cards" });
  const sound = page.locator("[data-file='a wave.wav']");
  const time = sound.locator(".local-media-time");
  await time.getByText("0:00 / 0:03").waitFor();
  const speed = sound.getByRole("button", { name: /Playback speed/ });
  await speed.focus();
  const seen = [];
  for (let step = 0; step < 5; step++) {
    await press(page, "Enter");
    seen.push(await speed.innerText());
  }
  expect(seen).toEqual(["1.25×", "1.5×", "2×", "0.75×", "1×"]);
  await sound.getByRole("slider", { name: "Playback position" }).fill("2");
  await time.getByText("0:02 / 0:03").waitFor();
  await page.context().close();
});

test("a row opens by keyboard and stays open when the page is loaded anew", async () => {
  const page = await openGallery(browser, { name: "cards" });
  const row = page.locator("#files summary").first();
  await row.focus();
  await press(page, "Enter");
  await page.getByText("migrations/").waitFor();
  await page.reload();
  await expect.poll(() => page.getByText("migrations/").isVisible()).toBe(true);
  await page.context().close();
});
