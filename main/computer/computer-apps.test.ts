import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { AskHelper } from "./ask-helper.ts";
import { ComputerApps } from "./computer-apps.ts";

test("each application is listed once, by the name that its window has", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-apps-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const files = [
    "Code.lnk",
    "Tools/Élan.exe",
    "Foo Helper.lnk",
    "Tools/Deep/Far.lnk",
    "zundra.exe",
  ];
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), "");
  }
  const code = join(folder, "Code.lnk");
  const ask = vi.fn<AskHelper>(async () => ({
    icons: { [code]: "data:image/png;base64,AA==", x: "http://x" },
  }));
  const window = {
    windowId: 1,
    title: "",
    focused: true,
    bounds: { x: 0, y: 0, width: 1, height: 1 },
  };
  const apps = new ComputerApps({
    desktop: { platform: "win32", isReady: () => true, ask },
    listWindows: async () => [{ ...window, appName: "Visual Code", bundlePath: code }],
    folders: [folder, join(folder, "missing")],
  });
  const expected = [
    { name: "Élan", path: join(folder, "Tools/Élan.exe") },
    { name: "Visual Code", path: code, running: true, iconDataUrl: "data:image/png;base64,AA==" },
  ];
  expect(await apps.list()).toEqual(expected);
  expect(await apps.list()).toEqual(expected);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(await apps.at("/x/Editor.lnk")).toEqual({ name: "Editor", path: "/x/Editor.lnk" });
});
