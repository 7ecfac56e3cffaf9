import { OpenWindows } from "../../main/open-windows.ts";
import type { PageCaller } from "../../main/page-api/guard.ts";
import { fakeShell } from "./desktop-shell.ts";

/** The page that a handler answers: in a window of its own, and still of the same account. */
export function pageCaller(caller: Partial<PageCaller> = {}): PageCaller {
  const { window = new OpenWindows().add({ window: fakeShell().openWindow() }) } = caller;
  return { file: undefined, checkAccount: () => {}, ...caller, window };
}
