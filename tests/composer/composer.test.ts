import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "../headless-browser.ts";
import { openWindowOver } from "../cloud/window-over.ts";
import { textsOf } from "../doubles/agent-hand.ts";
import { overBoth, type Place } from "../doubles/chat-keepers.ts";
import type { ProgramDouble } from "../doubles/program-double.ts";
import { addChats, openWindow } from "../frame/window.ts";

let browser: Browser;
let page: Page;

beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => page.context().close());

const files = [
  { id: "/p/README.md", kind: "file", label: "README.md", path: "/p/README.md" },
  { id: "/p/src/", kind: "folder", label: "src/", path: "/p/src/" },
] as const;

/** A window with one chat, in which the cursor stands where one writes. */
async function openChat(fill?: (program: ProgramDouble, chatId: string) => unknown) {
  const chatId = "0c000000-0000-4000-8000-000000000000";
  const window = await openWindow(browser, {
    path: `index.html?chat=${chatId}`,
    fill: (program) => {
      addChats(program, { title: "Charts", id: chatId });
      fill?.(program, chatId);
    },
  });
  page = window.page;
  window.main.answer({
    "chats:context-candidates": () => ({ items: [...files], partial: false }),
  });
  const prompt = page.locator("#prompt");
  await expect.poll(() => prompt.evaluate((field) => field === document.activeElement)).toBe(true);
  const texts = () =>
    window.program.chats.get(chatId).turns.map(({ items }) => items[0]?.displayText);
  return { ...window, chatId, prompt, texts };
}

/** The same, with the chat kept in either place. */
async function openOver(place: Place) {
  const window = await openWindowOver(place, browser, {
    path: "index.html?chat=chat",
    fill: (keeper) => addChats(keeper, { title: "Charts", id: "chat" }),
  });
  page = window.page;
  const prompt = page.locator("#prompt");
  await expect.poll(() => prompt.evaluate((field) => field === document.activeElement)).toBe(true);
  return {
    ...window,
    chatId: "chat",
    texts: () => textsOf(window.chats.get("chat").turns),
    queued: () => window.waiting("chat"),
  };
}

const sendButton = () => page.locator("#sendBtn");

overBoth(
  "in %s, a message is sent, the next one waits, and the answer can be stopped",
  async (place) => {
    const { chats, chatId, texts, queued } = await openOver(place);
    await page.keyboard.type("Draw them");
    await page.keyboard.press("Shift+Enter");
    await page.keyboard.type("in blue");
    await page.keyboard.press("Enter");
    await expect.poll(texts).toContain("Draw them\nin blue");

    await expect.poll(() => sendButton().getAttribute("aria-label")).toBe("Stop");
    await page.keyboard.press("Enter");
    await page.keyboard.type("And a legend");
    await page.keyboard.press("Enter");
    await page.getByText("And a legend").waitFor();
    await expect.poll(queued).toEqual(["And a legend"]);

    await page.getByRole("button", { name: "Pause queue" }).click();
    // A text that is being written is in nobody's way.
    await page.locator("#prompt").fill("Half a thought");
    await page.getByRole("button", { name: "Stop", exact: true }).waitFor();
    await page.keyboard.press("Control+.");
    await expect.poll(() => chats.get(chatId).status).toBe("idle");
    await page.locator("#prompt").fill("");
    await page.getByRole("button", { name: "Edit 1" }).click();
    await expect.poll(() => page.locator("#prompt").inputValue()).toBe("And a legend");
    expect(queued()).toEqual([]);
  },
);

test("the keys of an input method send nothing and close nothing", async () => {
  const { prompt, texts } = await openChat();
  await page.keyboard.type("/pl");
  const list = page.getByRole("listbox");
  await list.waitFor();
  for (const key of ["Enter", "Escape", "ArrowDown"]) {
    await prompt.dispatchEvent("keydown", { key, isComposing: true, bubbles: true });
  }
  expect(await list.isVisible()).toBe(true);
  await prompt.fill("かな");
  await prompt.dispatchEvent("keydown", { key: "Enter", keyCode: 229, bubbles: true });
  expect([await prompt.inputValue(), texts().length]).toEqual(["かな", 1]);
});

test("what the program writes into the text can be undone, and a mention survives being moved", async () => {
  const { program, main, prompt } = await openChat();
  const mentioned = () =>
    program.draftsOf(main).flatMap(({ attachments }) => attachments.map(({ name }) => name));
  await page.keyboard.type("Read @rea");
  await page.getByRole("option", { name: "README.md" }).waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => prompt.inputValue()).toBe("Read @README.md ");
  await expect.poll(mentioned).toEqual(["README.md"]);

  await page.keyboard.press("Control+z");
  expect(await prompt.inputValue()).toBe("Read @rea");
  await expect.poll(mentioned).toEqual([]);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(mentioned).toEqual(["README.md"]);

  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+x");
  await expect.poll(mentioned).toEqual([]);
  await page.keyboard.press("Control+v");
  await expect.poll(mentioned).toEqual(["README.md"]);

  // What was sent is no longer there to be undone, nor to come back with what is done again.
  await page.keyboard.press("Enter");
  await expect.poll(() => prompt.inputValue()).toBe("");
  await page.keyboard.type("Next");
  for (const key of ["z", "z", "z", "z", "Shift+z", "Shift+z"]) {
    await page.keyboard.press(`Control+${key}`);
  }
  expect(await prompt.inputValue()).not.toContain("Read");
});

test("earlier messages come back with the arrow keys, and each chat keeps its own draft", async () => {
  const { prompt } = await openChat((program) => addChats(program, { title: "Other" }));
  await page.keyboard.press("ArrowUp");
  expect(await prompt.inputValue()).toBe("Please help with: Charts");
  await page.getByRole("button", { name: "Other", exact: true }).click();
  await expect.poll(() => prompt.inputValue()).toBe("");
  await page.keyboard.press("Control+z");
  expect(await prompt.inputValue()).toBe("");
  await page.getByRole("button", { name: "Charts", exact: true }).click();
  await expect.poll(() => prompt.inputValue()).toBe("Please help with: Charts");
});

test("pasted files and pictures are attached, and words stay words", async () => {
  const { main, prompt } = await openChat();
  const paste = (fields: { text?: string; html?: string; file?: string }, target = "#prompt") =>
    page.evaluate(
      ([{ text, html, file }, selector]) => {
        const clipboardData = new DataTransfer();
        if (text) clipboardData.setData("text/plain", text);
        if (html) clipboardData.setData("text/html", html);
        if (file) clipboardData.items.add(new File(["abc"], file));
        const event = new ClipboardEvent("paste", {
          clipboardData,
          bubbles: true,
          cancelable: true,
        });
        document.querySelector(selector)?.dispatchEvent(event);
        return event.defaultPrevented;
      },
      [fields, target] as const,
    );
  const attached = () =>
    main.asked.filter(({ channel }) => channel === "chats:attach").map(({ args }) => args[1]);
  main.answer({ "clipboard:has-image": () => false });

  expect(await paste({ text: "notes.rs", file: "notes.rs" })).toBe(true);
  await page.getByRole("button", { name: "Remove notes.rs" }).waitFor();
  const blobUrl = expect.stringMatching(/^blob:/);
  expect(attached()).toEqual([[{ name: "notes.rs", mimeType: "", blobUrl }]]);
  const html = '<img src="https://example.org/a.png">';
  expect(await paste({ text: "https://example.org/a.png", html })).toBe(true);
  await expect.poll(attached).toHaveLength(2);
  expect(attached()[1]).toEqual([{ fromClipboard: true, html }]);
  expect(await paste({ text: "Only words" })).toBe(false);
  expect(await paste({ text: "x".repeat(200_001) })).toBe(true);
  await page.getByText("That message is too long.").waitFor();

  // While no field has the focus, words are meant for the message.
  await paste({ text: "a\nb" }, "#conversation");
  await expect.poll(() => prompt.inputValue()).toBe("a\nb");
  await page.getByRole("button", { name: "Remove notes.rs" }).click();
  expect(await page.getByRole("button", { name: "Remove notes.rs" }).count()).toBe(0);

  // Files may be dropped anywhere on the chat.
  await page.locator("#conversation").evaluate((conversation) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["abc"], "map.txt"));
    const event = new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true });
    conversation.dispatchEvent(event);
  });
  await page.getByRole("button", { name: "Remove map.txt" }).waitFor();

  // What lies in the clipboard has nothing to do with it.
  await page.locator(".composer-box").evaluate((box, picture) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData("text/html", picture);
    box.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  }, html);
  await expect.poll(() => attached().at(-1)).toEqual([{ html }]);
});

test("the keyboard stays in the queue while messages leave it, and then goes to the text", async () => {
  await openChat((double, id) => {
    double.chats.send(id, { text: "Go" });
    for (const text of ["One", "Two"]) double.chats.enqueue({ chatId: id, text });
  });
  const focused = () => page.locator(":focus").getAttribute("aria-label");
  await page.getByRole("button", { name: "Pause queue" }).press("Enter");
  await expect.poll(focused).toBe("Resume");
  await page.getByRole("button", { name: "Remove 1" }).press("Enter");
  await page.getByText("One").waitFor({ state: "detached" });
  await expect.poll(focused).toBe("Remove 1");
  await page.keyboard.press("Enter");
  await expect.poll(() => page.locator(":focus").getAttribute("id")).toBe("prompt");
});

test("words typed behind a message on its way stay as they are, also when it comes back", async () => {
  const { program, main, prompt } = await openChat((double, id) => {
    double.chats.send(id, { text: "Go" });
  });
  const { keyboard } = page;
  const value = () => prompt.inputValue();
  const release = program.hold("queue:add");
  await keyboard.type("Add a bean");
  await keyboard.press("Enter");
  expect(await value()).toBe("");
  await keyboard.type("Add a pea and th");
  release();
  await expect.poll(() => program.chats.queue.map(({ text }) => text)).toEqual(["Add a bean"]);
  await keyboard.type("en a bed");
  expect(await value()).toBe("Add a pea and then a bed");

  const refusals: ((reason: Error) => void)[] = [];
  main.answer({ "queue:add": () => new Promise((_resolve, refuse) => refusals.push(refuse)) });
  await keyboard.press("Enter");
  await keyboard.type("Add a");
  await keyboard.press("Home");
  refusals[0]?.(new Error("The queue is full."));
  await expect.poll(value).toBe("Add a pea and then a bed\nAdd a");
  await keyboard.type("Don't ");
  expect(await value()).toBe("Add a pea and then a bed\nDon't Add a");
});

test("waiting messages change their order by pointer and by keys", async () => {
  const { program, main, chatId } = await openChat((double, id) => {
    double.chats.send(id, { text: "Go" });
    for (const text of ["One", "Two", "Three"]) double.chats.enqueue({ chatId: id, text });
  });
  main.answer({
    "queue:reorder": (_chatId, id, index) => {
      const { queue } = program.chats;
      const [item] = queue.splice(
        queue.findIndex((entry) => entry.id === id),
        1,
      );
      if (item) queue.splice(index, 0, item);
      const state = program.chats.queueState(chatId);
      program.tell({ type: "queue-updated", chatId, state });
      return state;
    },
  });
  const rows = () => page.locator(".queue-text").allTextContents();
  const waiting = () => program.chats.queue.map(({ text }) => text);
  const first = await page.locator(".queue-item").first().boundingBox();
  if (!first) throw new Error("The queue isn't shown.");
  const [x, y] = [first.x + 100, first.y + first.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x, y + first.height * 2, { steps: 5 });
  await page.mouse.up();
  await expect.poll(rows).toEqual(["Two", "Three", "One"]);
  await expect.poll(waiting).toEqual(["Two", "Three", "One"]);

  await page.locator(".queue-item").first().focus();
  await page.keyboard.press("Alt+ArrowDown");
  await page.keyboard.press("Alt+ArrowDown");
  await expect.poll(rows).toEqual(["Three", "One", "Two"]);
  await expect.poll(waiting).toEqual(["Three", "One", "Two"]);
});

test("a further folder of the chat can be taken from it", async () => {
  const removed: string[] = [];
  const { main, program, chatId, prompt } = await openChat((double, id) =>
    Object.assign(double.chats.get(id), { additionalDirectories: ["/notes/spring"] }),
  );
  main.answer({
    "chat-directories:remove": (_id, folder) => {
      removed.push(folder);
      return Object.assign(program.chats.get(chatId), { additionalDirectories: [] });
    },
  });
  await prompt.fill("/context");
  await page.keyboard.press("Enter");
  const button = page.getByRole("button", { name: "Remove spring" });
  await button.click();
  await button.waitFor({ state: "detached" });
  expect(removed).toEqual(["/notes/spring"]);
  await expect.poll(() => prompt.evaluate((field) => field === document.activeElement)).toBe(true);
});

test("what has worked beside the agent is still listed after another message", async () => {
  const { prompt } = await openChat(({ chats }, id) => {
    chats.send(id, { text: "Look for slugs" });
    chats.item(id, { type: "collaborationAgent", name: "Gardener", status: "completed" });
    chats.end(id);
    chats.send(id, { text: "Thanks" });
    chats.end(id);
  });
  await prompt.fill("/tasks");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => page.locator(".task").allInnerTexts())
    .toEqual([expect.stringContaining("Gardener")]);
});

test("a new chat works in a folder that is no project", async () => {
  const { program, main, ...window } = await openWindow(browser);
  page = window.page;
  main.answer({ "scope:choose": () => "/home/ada/papers" });
  await page.getByRole("button", { name: "Workspace folder" }).click();
  await page.getByText("Choose a folder…").click();
  await page.getByRole("button", { name: "Workspace folder, papers" }).waitFor();
  await page.locator("#prompt").fill("Sort them");
  await page.keyboard.press("Enter");
  const places = () => [...program.chats.records.values()].map(({ scope, cwd }) => [scope, cwd]);
  await expect.poll(places).toEqual([["folder", "/home/ada/papers"]]);
  expect(main.howOften("projects:add")).toBe(0);
});
