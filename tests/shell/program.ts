import { shownWindowOf } from "@zundra/shell/windows/shown";
import { startShell } from "./start-shell.ts";

/** Holds the first quit back, and tells the test what happens, a word a line. */
const { shell, open } = await startShell(
  { "page.html": "<!doctype html><title>Page</title>" },
  { exit: (code) => process.exit(code) },
);
let asked = 0;
shell.application.onBeforeQuit((event) => {
  asked += 1;
  console.log("asked");
  if (asked === 1) event.preventDefault();
});
const shown = shownWindowOf(await open("page.html"));
const { processInfo } = await shown!.browser.send<{
  processInfo: { type: string; id: number }[];
}>("SystemInfo.getProcessInfo");
console.log(processInfo.find(({ type }) => type === "browser")?.id);
