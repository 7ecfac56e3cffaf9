import { existsSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ShieldConfig, WebBrowserShield } from "./shield.ts";

const page = "https://news.example/";
const advert = "https://ads.example/banner.js";
const video = "https://www.youtube.com/watch?v=1";

let folder: string;
let fetched: number;
let online: boolean;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-shield-"));
  fetched = 0;
  online = true;
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Among the lists' rules are some that would bring code of their own. */
const lists = `||ads.example^
||googlevideo.com/ads^
||neutral.example^$script,redirect=noop.js
news.example##.offer
@@||fragile.example^$elemhide
@@||careful.example^$generichide
careful.example##.offer
youtube.com##+js(set, ytPlayer.ads, undefined)
youtube.com##+js(unknown-scriptlet, a)
youtube.com##+js(set, a, \`+alert\`1\`)`;

function makeShield(config: Partial<ShieldConfig> = {}): WebBrowserShield {
  const shield = new WebBrowserShield({
    folder,
    async fetch() {
      if (!online) throw new Error("There is no network.");
      fetched += 1;
      return new Response(fetched === 1 ? lists : "");
    },
  });
  shield.setConfig({ enabled: true, exemptHosts: [], youtubeStrict: true, ...config });
  return shield;
}

async function warmShield(config: Partial<ShieldConfig> = {}): Promise<WebBrowserShield> {
  const shield = makeShield(config);
  await shield.prepare();
  await shield.warm();
  return shield;
}

const blocks = (shield: WebBrowserShield, url = advert, pageAddress = page) =>
  shield.evaluateRequest({ url, kind: "script", pageAddress }).blocked;

test("the built-in rules hold without a network, and the lists of the last run with one", async () => {
  online = false;
  const first = await warmShield();
  expect([blocks(first, "https://doubleclick.net/a.js"), blocks(first)]).toEqual([true, false]);
  online = true;
  expect(blocks(await warmShield())).toBe(true);
  online = false;
  const [name = ""] = readdirSync(folder);
  expect(blocks(await warmShield())).toBe(true);
  utimesSync(join(folder, name), 0, 0);
  expect(blocks(await warmShield())).toBe(true);
  writeFileSync(join(folder, name), "damaged");
  writeFileSync(join(folder, "adblocker-engine-v1.bin"), "old");
  expect(blocks(await warmShield())).toBe(false);
  expect(existsSync(join(folder, "adblocker-engine-v1.bin"))).toBe(false);
}, 20_000);

test("what a page is left, depends on the page", async () => {
  const shield = await warmShield({ exemptHosts: ["shop.example", "youtube.com"] });
  const pages = {
    [page]: true,
    "https://www.shop.example/": false,
    "https://workshop.example/": true,
    "http://localhost:3000/": false,
    "http://127.0.0.2/": true,
    "https://accounts.google.com/": false,
    "https://youtu.be/1": false,
  };
  const found = Object.keys(pages).map((address) => [address, blocks(shield, advert, address)]);
  expect(Object.fromEntries(found)).toEqual(pages);
  expect(
    shield.evaluateRequest({ url: advert, kind: "mainFrame", pageAddress: page }).blocked,
  ).toBe(false);
  const neutral = {
    url: "https://neutral.example/a.js",
    kind: "script",
    pageAddress: page,
  } as const;
  expect(shield.evaluateRequest(neutral)).toMatchObject({
    blocked: true,
    redirectURL: expect.stringMatching(/^data:/) as string,
  });
  expect(shield.cosmeticStylesForUrl(page)).toContain(".offer");
  expect(shield.cosmeticStylesForUrl("https://shop.example/")).toBe("");
  expect(shield.cosmeticStylesForUrl("https://fragile.example/")).toBe("");
  expect(shield.cosmeticStylesForUrl("https://careful.example/")).toMatch(/^\.offer\s*\{[^}]*\}$/);
});

test("YouTube plays on in its safe mode, and only known scripts run in its pages", async () => {
  const shield = await warmShield();
  const part = "https://r1.googlevideo.com/ads";
  expect(blocks(shield, part, video)).toBe(true);
  const scripts = shield.mainWorldScriptletsForUrl(video);
  expect(scripts).toContain('("ytPlayer.ads", "undefined")');
  expect(scripts).not.toContain("unknown");
  const window: Record<string, unknown> = {};
  // oxlint-disable-next-line typescript/no-implied-eval -- it runs as it would in the page
  new Function("window", "Response", "alert", scripts)(window, Response, () => {
    throw new Error("A list has brought code of its own.");
  });
  window.ytPlayer = { ads: 3, title: "Boats" };
  expect(window.ytPlayer).toMatchObject({ ads: undefined, title: "Boats" });
  shield.setConfig({ enabled: true, exemptHosts: [], youtubeStrict: false });
  expect(blocks(shield, part, video)).toBe(false);
  expect(shield.mainWorldScriptletsForUrl(video)).toBe("");
  expect(shield.youtubeIsolatedSkipperForUrl(video)).not.toBe("");
});
