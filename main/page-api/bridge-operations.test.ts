import { mkdtempSync, realpathSync, rmSync, statSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { DeviceConsent } from "../bridge/consent.ts";
import type { LocalBridge } from "../bridge/local-bridge.ts";
import { bridgeOperations, makeProjectFolder } from "./bridge-operations.ts";
import type { PageCaller } from "./guard.ts";

let account: string | undefined;
let chosen: string[] | undefined;
const page = { window: {} } as PageCaller;
const mount = vi.fn<(path: string) => object>((path) => ({ path }));
const reconnectFolder = vi.fn<(workspaceId: string, path: string) => Promise<object>>(
  async (workspaceId, path) => ({ workspaceId, path }),
);
const ask = vi.fn<() => Promise<boolean>>(async () => true);
const chooseFiles = vi.fn<() => Promise<string[] | undefined>>(async () => {
  const answer = chosen;
  if (answer?.[0] === "/late") account = "ben";
  return answer;
});

const operations = bridgeOperations({
  bridgeFor: () =>
    ({ mounts: { mount }, reattachment: { reconnectFolder } }) as unknown as LocalBridge,
  account: () => account,
  status: () => Promise.reject(new Error("Nobody asks.")),
  consent: { ask } as unknown as DeviceConsent,
  reveal: () => {},
  dialogs: { chooseFiles },
});

beforeEach(() => {
  account = "ada";
  vi.clearAllMocks();
});

const choose = () => operations["zundra:bridge-choose"](page, "ada");
const reconnect = (path?: string) =>
  operations["zundra:bridge-reconnect"](page, "ada", "ws_12345678", null, path);

test("only a folder that the user picks is mounted, and only for the account that asked", async () => {
  for (const answer of [undefined, [], ["/late"]]) {
    account = "ada";
    chosen = answer;
    expect(await choose()).toBeNull();
  }
  expect([mount.mock.calls, ask.mock.calls]).toEqual([[], []]);

  // Another account is signed in by now.
  const questions = chooseFiles.mock.calls.length;
  expect(await reconnect()).toBeNull();
  expect(chooseFiles).toHaveBeenCalledTimes(questions);

  account = "ada";
  chosen = ["/garden"];
  expect(await choose()).toEqual({ path: "/garden" });
  expect(ask).toHaveBeenCalledOnce();
  expect(await reconnect("/nowhere")).toEqual({ workspaceId: "ws_12345678", path: "/garden" });
  expect(chooseFiles).toHaveBeenLastCalledWith(
    undefined,
    expect.not.objectContaining({ defaultPath: "/nowhere" }),
  );
});

test("new project folders lie in one of their own, which no link can move elsewhere", () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "folders-")));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const folders = [makeProjectFolder(home), makeProjectFolder(home)];
  expect(new Set(folders).size).toBe(2);
  expect(folders[0]).toMatch(/\/Zundra\/Project-[0-9a-f]{8}$/);
  expect(statSync(folders[0]!).mode & 0o777).toBe(0o700);
  rmSync(join(home, "Zundra"), { recursive: true });
  symlinkSync(dirname(home), join(home, "Zundra"));
  expect(() => makeProjectFolder(home)).toThrow("protected_directory");
});
