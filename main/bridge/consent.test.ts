import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import type * as replacing from "@zundra/system/replace-file";
import { expect, onTestFinished, test, vi } from "vitest";
import { ManualClock, settled } from "../../tests/doubles/manual-clock.ts";
import { DeviceConsent } from "./consent.ts";
import { StayAwake } from "./stay-awake.ts";

const window = {} as ShellWindow;

let isFull = false;
vi.mock("@zundra/system/replace-file", async (original) => {
  const real = await original<typeof replacing>();
  const replaceFile: typeof replacing.replaceFile = (...order) => {
    if (isFull) throw new Error("ENOSPC");
    real.replaceFile(...order);
  };
  return { ...real, replaceFile };
});

test("each account is asked once, and only a yes counts", async () => {
  const home = mkdtempSync(join(tmpdir(), "consent-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const problems: unknown[] = [];
  let asked = 0;
  const open = (button: number) => {
    const showMessage = async () => {
      asked += 1;
      return button;
    };
    return new DeviceConsent(home, { showMessage }, (error) => problems.push(error));
  };
  const consent = open(1);
  const changes: string[] = [];
  consent.onChanged((uid) => changes.push(uid));
  expect(consent.given("ada")).toBe(false);
  const twice = [consent.ask("ada", window), consent.ask("ada", window)];
  expect(await Promise.all([...twice, consent.ask("ada", window)])).toEqual([true, true, true]);
  expect([consent.given("ada"), consent.given("ben"), asked]).toEqual([true, false, 1]);

  consent.set("ada", false);
  expect(changes).toEqual(["ada", "ada"]);
  const later = open(1);
  expect([await later.ask("ada", window), asked]).toEqual([false, 1]);

  const folder = join(home, "local-bridge");
  const [file = ""] = readdirSync(folder);
  expect(statSync(join(folder, file)).mode & 0o777).toBe(0o600);
  writeFileSync(join(folder, file), `{"version":1,"uid":"ben","given":true}`);
  expect(open(0).given("ada")).toBe(false);
  expect(problems).toHaveLength(1);
});

test("a yes can be taken back while the disk is full, and can't be given", () => {
  const home = mkdtempSync(join(tmpdir(), "consent-"));
  onTestFinished(() => {
    isFull = false;
    rmSync(home, { recursive: true });
  });
  const open = () => new DeviceConsent(home, { showMessage: async () => 1 }, () => {});
  const consent = open();
  consent.set("ada", true);
  isFull = true;
  consent.set("ada", false);
  expect([consent.given("ada"), open().given("ada")]).toEqual([false, false]);
  expect(() => consent.set("ada", true)).toThrow("ENOSPC");
  expect([consent.given("ada"), open().given("ada")]).toEqual([false, false]);
});

test("the computer stays awake while there is work, also where the system refuses at first", async () => {
  const clock = new ManualClock();
  let isBusy = true;
  let held = 0;
  let refusals = 1;
  const holdAwake = async () => {
    if (refusals-- > 0) throw new Error("Not now");
    held += 1;
    return () => void (held -= 1);
  };
  const awake = new StayAwake({ holdAwake }, () => isBusy, clock);
  awake.check();
  await settled();
  expect(held).toBe(0);
  await clock.pass(4000);
  awake.check();
  await settled();
  expect(held).toBe(1);
  isBusy = false;
  await clock.pass(4000);
  expect([held, clock.pending]).toEqual([0, 0]);
});
