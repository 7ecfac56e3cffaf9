import type { DeviceEnrollment } from "@zundra/protocol/records/google-account";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { settingsWith } from "../doubles/main-process.ts";
import {
  type ServiceForTests,
  startServiceForTests,
} from "../doubles/workspace-service/service-for-tests.ts";
import { launchBrowser } from "../headless-browser.ts";
import { openCloudPage } from "./cloud-page.ts";

let browser: Browser;
let service: ServiceForTests["service"];
let ada: ServiceForTests["ada"];

beforeAll(async () => {
  ({ service, ada } = await startServiceForTests());
  browser = await launchBrowser();
});
afterAll(async () => {
  await browser.close();
  await service.close();
});

test("this computer takes over from another one whose Google plan pays", async () => {
  const email = "ada@example.org";
  const { pairCode: code } = ada.subscription.begin() as { pairCode: string };
  ada.subscription.pair({ code, device: "another", email });
  const googleSubscription = { connected: true, email };
  let credential: DeviceEnrollment | null = null;
  const { page } = await openCloudPage(browser, service, {
    fill: (main) =>
      main.answer({
        "settings:read": () => ({ ...settingsWith(), googleSubscription }),
        "google-account:refresh": () => googleSubscription,
        "google-account:relay-credential": (_uid, value) => {
          if (value !== undefined) credential = value;
          return credential;
        },
      }),
  });
  await page.keyboard.press("Control+,");
  const settings = page.getByRole("dialog", { name: "Settings" });
  await settings.getByRole("button", { name: "Account", exact: true }).click();
  const takeOver = settings.getByRole("button", { name: /^Use this (computer|Mac)$/ });
  await takeOver.click();
  await takeOver.waitFor({ state: "detached" });
  expect(ada.subscription.state).not.toMatchObject({ deviceId: "another" });
});
