import { EventEmitter, once } from "node:events";
import { expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { OpenWindows } from "../open-windows.ts";
import { AccountConnections } from "./account-connections.ts";

function connections() {
  const windows = new OpenWindows();
  const desktop = fakeShell();
  const opened: string[] = [];
  const tool = new EventEmitter<{ answer: [string] }>();
  const answered = once(tool, "answer").then(([authUrl]: string[]) => ({ authUrl: authUrl ?? "" }));
  const answer = (authUrl: string) => tool.emit("answer", authUrl);
  let cancelled = 0;
  const accounts = new AccountConnections({
    windows,
    agents: {
      connectAccount: () => answered,
      async cancelAccountConnection() {
        cancelled += 1;
        // The tool answers a question that is under way all the same.
        answer("https://example.com/late");
      },
    },
    prepare: async () => undefined,
    cancelPreparation: async () => undefined,
    openAddress: async (address) => void opened.push(address),
  });
  const openPage = () => {
    const window = addDrawn(windows, { window: desktop.openWindow() });
    return { window, file: undefined, checkAccount: () => undefined };
  };
  return { accounts, openPage, opened, answer, cancelled: () => cancelled };
}

test("a sign-in belongs to its window, which can ask again and begin anew", async () => {
  const { accounts, openPage, opened, answer } = connections();
  const [page, other] = [openPage(), openPage()];
  const both = [accounts.connect(page, "codex"), accounts.connect(page, "codex")];
  await expect(accounts.connect(other, "codex")).rejects.toThrow("already open in another window");
  await accounts.cancel(other.window, "codex");
  answer("https://example.com/a");
  expect(await Promise.all(both)).toEqual([true, true]);
  expect(opened).toHaveLength(1);
  await accounts.connect(page, "codex");
  expect(opened).toHaveLength(2);
  accounts.ended("codex");
  await accounts.connect(other, "codex");
});

test.each(["cancelled", "closed"])("a sign-in that is %s opens no browser", async (how) => {
  const { accounts, openPage, opened, cancelled } = connections();
  const page = openPage();
  const connected = accounts.connect(page, "claude").catch(String);
  if (how === "closed") page.window.window.close();
  else await accounts.cancel(page.window, "claude");
  expect(await connected).toContain("closed");
  expect([opened, cancelled() > 0]).toEqual([[], true]);
  await accounts.connect(openPage(), "claude");
});
