import { readFile } from "node:fs/promises";
import type { Browser, Locator, Page } from "playwright-core";
import { openGallery } from "../kit/gallery-page.ts";

/** A page with an answer that the test writes. */
export interface AnswerPage {
  page: Page;
  /** The answer's place. */
  answer: Locator;
  /** Shows `text` in place of what stood there. */
  say: (text: string, streaming?: boolean) => Promise<void>;
  /** Every address outside of the program that the page asked for. */
  requests: string[];
}

type GalleryOptions = Parameters<typeof openGallery>[1];

export async function openAnswer(browser: Browser, options?: GalleryOptions): Promise<AnswerPage> {
  const page = await openGallery(browser, { ...options, name: "transcript" });
  const requests: string[] = [];
  await page.context().route(/^https?:\/\/(?!gallery\.invalid\/)/, async (route) => {
    requests.push(route.request().url());
    await route.abort();
  });
  const answer = page.locator("#growing");
  await answer.scrollIntoViewIfNeeded();
  return {
    page,
    answer,
    requests,
    say: async (text, streaming = false) => {
      const detail = JSON.stringify({ text, streaming });
      await page.evaluate(`dispatchEvent(new CustomEvent("answer", { detail: ${detail} }))`);
      await page.evaluate("new Promise(requestAnimationFrame)");
    },
  };
}

/** One of the gallery's answers, as it was written. */
export const answerText = (name: string): Promise<string> =>
  readFile(new URL(`../../pages/gallery/answers/${name}.txt`, import.meta.url), "utf8");
