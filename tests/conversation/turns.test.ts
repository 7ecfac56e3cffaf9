import type { TurnItem } from "@zundra/protocol/records/turn";
import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import { launchBrowser } from "../headless-browser.ts";
import { textsOf } from "../doubles/agent-hand.ts";
import { overBoth, type Place } from "../doubles/chat-keepers.ts";
import type { ProgramDouble } from "../doubles/program-double.ts";
import { openWindow } from "../frame/window.ts";
import { openWindowOver } from "../cloud/window-over.ts";
import { changedFile, finishedTurn, ranCommand } from "./turns.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const opened = (turns: ReturnType<typeof finishedTurn>[]) =>
  openWindow(browser, {
    fill: (program: ProgramDouble) => program.chats.add({ id: "chat", turns }),
    path: "index.html?chat=chat",
  });

const openedOver = (place: Place, turns: ReturnType<typeof finishedTurn>[]) =>
  openWindowOver(place, browser, {
    fill: ({ chats }) => chats.add({ id: "chat", turns }),
    path: "index.html?chat=chat",
  });

test("the steps of a finished turn fold away, and stay open over a reload", async () => {
  const reversed = { ...ranCommand, command: "ls \u202Etxt.on" };
  const { page } = await opened([finishedTurn(1, { items: [reversed] })]);
  const summary = page.getByRole("button", { name: "Worked for 1m" });
  const command = page.getByText("Command");
  await summary.waitFor();
  expect(await command.count()).toBe(0);
  await summary.click();
  await command.click();
  await page.getByText("notes.txt").waitFor();
  // In the row and below it the command reads as it was run.
  expect(await page.getByText(String.raw`ls \u202etxt.on`).count()).toBe(2);
  await page.reload();
  await page.getByText("notes.txt").waitFor();
});

test("names of files, chats and links can't turn their letters, nor can what a command says", async () => {
  const name = "a\u202Egpj.exe";
  const shown = String.raw`a\u202egpj.exe`;
  const attachment = { id: "a", name, path: `/w/${name}`, kind: "file", size: 1 } as const;
  const turn = finishedTurn(1, { items: [{ ...ranCommand, aggregatedOutput: name }] });
  const { page } = await openWindow(browser, {
    fill: ({ chats }: ProgramDouble) => {
      Object.assign(turn.items[0]!, { attachments: [attachment] });
      Object.assign(turn.items.at(-1)!, { text: "Open [\u202Efdp.exe](/w/x.exe)." });
      chats.add({ id: "chat", title: name, turns: [turn] });
    },
    path: "index.html?chat=chat",
  });
  await page.getByRole("button", { name: "Worked for 1m" }).click();
  await page.getByText("Command").click();
  await page.locator(".terminal-card").getByText(shown).waitFor();
  await page.getByRole("link", { name: "x.exe" }).waitFor();
  expect(await page.locator(".attachment-chip").innerText()).toContain(shown);
  expect(await page.getByRole("heading", { name: shown }).count()).toBe(1);
  expect(await page.locator("body").innerText()).not.toContain("\u202E");
});

test("what our first engine said on its way can be read in the log, with the pages it names", async () => {
  const text = "Two shops are open.\n\nSources:\n- [Seeds](https://seeds.example/shops)";
  const note = { id: "note", type: "agentMessage", phase: "commentary", text } as const;
  const { page } = await opened([finishedTurn(1, { transport: "sdk", items: [note, ranCommand] })]);
  await page.getByRole("button", { name: "Worked for 1m" }).click();
  const shown = page.getByRole("note", { name: "Progress note" });
  await shown.getByText("Two shops are open.").waitFor();
  await shown.getByRole("button", { name: "seeds.example" }).waitFor();
  expect(await accessibilityProblems(page)).toEqual([]);
});

overBoth(
  "a turn in %s shows what the agent does, and tells its answer once to those who hear it",
  async (place) => {
    const { page, chats } = await openedOver(place, [finishedTurn(1)]);
    chats.send("chat", { text: "List my notes" });
    await page.getByText("Working…").waitFor();
    chats.item("chat", ranCommand);
    await page.getByText("Command").waitFor();
    const startedAt = new Date(Date.now() - 60_000).toISOString();
    const call = { id: "call", type: "mcpToolCall", server: "notes", tool: "count", startedAt };
    chats.item("chat", { ...call, status: "inProgress" });
    await page.getByText("Running · 1m").waitFor();
    chats.item("chat", { ...call, status: "completed" });
    chats.say("chat", "You have **one** note.\n\n", "It is short.");
    const heard = page.locator("[aria-live=polite]");
    await heard.getByText("You have one note.").waitFor({ state: "attached" });
    chats.end("chat");
    await heard.getByText("It is short.").waitFor({ state: "attached" });
    expect(await heard.innerText()).not.toContain("one note");
    await page.getByRole("button", { name: "Good response" }).last().click();
    await expect.poll(() => chats.get("chat").turns[1]?.feedback).toBe("up");
    expect(await accessibilityProblems(page)).toEqual([]);
  },
);

test("while the device with the files is away nothing is taken back, and the buttons say why", async () => {
  const { page, main } = await openWindow(browser, {
    fill: ({ chats, projects }) => {
      const cwd = "/home/mill/garden";
      const away = { storageMode: "local", available: false } as const;
      projects.push({ id: "garden", name: "Garden", cwd, createdAt: "2026-01-01", ...away });
      const place = { scope: "folder", cwd, module: "code", projectId: "garden" } as const;
      chats.add({ id: "chat", ...place, turns: [finishedTurn(1)] });
    },
    path: "index.html?chat=chat",
  });
  await page.getByText("Question 1").hover();
  for (const name of [
    "Rewind to here",
    "Edit message",
    "Retry response",
    "Branch from this response",
  ]) {
    const button = page.getByRole("button", { name });
    await button.click({ force: true });
    expect(await button.getAttribute("data-tooltip")).toBe("Available when this device is online");
  }
  expect(main.howOften("chats:action")).toBe(0);
  expect(await page.getByRole("textbox", { name: "Edit message" }).count()).toBe(0);
});

overBoth(
  "editing a message of %s begins again from there, and restores the files on the way",
  async (place) => {
    const items = ["a.txt", "b.txt"].map((path) => changedFile(`/home/ada/chat/${path}`));
    const { page, main, chats } = await openedOver(place, [
      finishedTurn(1),
      finishedTurn(2, { items }),
    ]);
    await page.getByText("Question 2").hover();
    await page.getByRole("button", { name: "Edit message" }).last().click();
    const field = page.getByRole("textbox", { name: "Edit message" });
    await field.fill("Something else");
    // And back again, by the button that had opened it.
    await page.keyboard.press("Escape");
    await page.keyboard.press("Enter");
    expect(await field.inputValue()).toBe("Question 2");

    await page.getByRole("button", { name: "Restore 2 files", exact: true }).click();
    await page.getByRole("button", { name: "Send", exact: true }).first().waitFor();
    await page.getByRole("button", { name: "Keep 2 edited files" }).click();
    await page.getByRole("button", { name: "Restore & send" }).waitFor();
    await field.fill("Question 3");
    await main.tell("app:new-chat");
    await field.waitFor({ state: "detached" });
    await main.tell("app:deep-link", { kind: "chat", chatId: "chat" });
    await field.focus();
    expect(await field.inputValue()).toBe("Question 3");
    await page.reload();
    await page.getByText("Question 2").hover();
    await page.getByRole("button", { name: "Edit message" }).last().click();
    expect(await field.inputValue()).toBe("Question 3");
    await page.keyboard.press("Enter");
    await page.locator("#messages").getByText("Question 3").waitFor();
    await page.locator("#messages").getByText("Question 2").waitFor({ state: "detached" });
    const sent = () => textsOf(chats.get("chat").turns);
    await expect.poll(sent, { timeout: 10_000 }).toEqual(["Question 1", "Question 3"]);
  },
);

overBoth("a failed turn of %s says why, and can be tried again", async (place) => {
  const error = "[zundra:quota:2h30m] Daily limit";
  const failed = finishedTurn(1, { status: "failed", billingSource: "google-api", error });
  const { page, chats } = await openedOver(place, [{ ...failed, items: failed.items.slice(0, 1) }]);
  const alert = page.getByRole("alert");
  await alert.getByText("Gemini API quota reached").waitFor();
  await alert.getByText("Resets in 2h 30m").waitFor();
  await alert.getByRole("button", { name: "Retry" }).click();
  await page.getByText("Working…").waitFor();
  await expect.poll(() => chats.get("chat").turns).toHaveLength(1);
});

overBoth(
  "a turn of %s that broke off goes on with a message, and keeps what was done",
  async (place) => {
    const error = "No network connection: The Gemini API could not be reached.";
    const { page, chats } = await openedOver(place, [finishedTurn(1, { status: "failed", error })]);
    await page.getByRole("alert").getByRole("button", { name: "Continue" }).click();
    await expect.poll(() => chats.get("chat").turns).toHaveLength(2);
    expect(Object.values(chats.get("chat").turns[1]?.items[0] ?? {})).toContain("Continue");
  },
);

test("a missing picture takes little room, and a film written as a picture is played", async () => {
  const { page, program } = await openWindow(browser, {
    fill: ({ chats }: ProgramDouble, main) => {
      chats.add({ id: "chat" });
      main.answer({
        "chats:image": () => Promise.reject(new Error("ENOENT")),
        "chats:media": () => new Promise<string>(() => {}),
      });
    },
    path: "index.html?chat=chat",
  });
  program.chats.send("chat", { text: "Show me" });
  program.chats.say("chat", "![A bird](bird.png)\n\n![A river](river.webm)");
  program.chats.end("chat");
  const missing = page.getByRole("button", { name: "A bird" }).first();
  await missing.getByText("Image preview isn't available").waitFor();
  expect((await missing.boundingBox())?.height).toBeLessThan(100);
  await page.getByRole("article", { name: "A river" }).waitFor();
});

test("what was stored wrongly costs its own place, and no more", async () => {
  const damaged = { ...ranCommand, tool: 5, items: null } as unknown as TurnItem;
  const turns = [finishedTurn(1, { items: [damaged] }), finishedTurn(2), finishedTurn(3)];
  Object.assign(turns[1] ?? {}, { error: 5 });
  const { page } = await opened(turns);
  await page.getByText("Couldn’t display this message.").waitFor();
  await page.getByText("Answer 1.").first().waitFor();
  await page.getByText("Answer 3.").first().waitFor();
  expect(await page.locator("#prompt").isVisible()).toBe(true);
});
