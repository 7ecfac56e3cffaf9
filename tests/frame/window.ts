import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { Browser, Page } from "playwright-core";
import { MainProcess } from "../doubles/main-process.ts";
import { ProgramDouble } from "../doubles/program-double.ts";
import { openWorkspacePage, type PageOptions } from "../doubles/workspace-page.ts";

export interface Window {
  page: Page;
  main: MainProcess;
  program: ProgramDouble;
}

/** Adds chats, each a day older than the one before; they hold one question. */
export function addChats(
  { chats }: ProgramDouble,
  ...all: readonly (Partial<ChatRecord> & { title: string })[]
): ChatRecord[] {
  return all.map((fields, index) => {
    const updatedAt = new Date(Date.parse("2026-01-01") - index * 86_400_000).toISOString();
    const chat = chats.add({ createdAt: updatedAt, updatedAt, ...fields });
    const content = [{ type: "text", text: `Please help with: ${chat.title}` }];
    const items = [{ id: "question", type: "userMessage", content }];
    chat.turns.push({ id: `${chat.id}-1`, status: "completed", startedAt: updatedAt, items });
    return chat;
  });
}

/** The window of a program in which Ada is signed in. */
export async function openWindow(
  browser: Browser,
  {
    fill,
    ...options
  }: PageOptions & { fill?: (program: ProgramDouble, main: MainProcess) => unknown } = {},
): Promise<Window> {
  const main = new MainProcess();
  const program = new ProgramDouble(main);
  fill?.(program, main);
  const page = await openWorkspacePage(browser, main, options);
  await page.locator("#app").waitFor();
  return { page, main, program };
}

export const chatNamed = (page: Page, title: string) =>
  page.locator("#chatList").getByRole("button", { name: title, exact: true });

export async function resize(page: Page, ...widths: readonly number[]): Promise<void> {
  for (const width of widths) await page.setViewportSize({ width, height: 800 });
}
