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
  { chats }: { chats: { add: (chat: Partial<ChatRecord>) => unknown } },
  ...all: readonly (Partial<ChatRecord> & { title: string })[]
): void {
  for (const [index, { id = crypto.randomUUID(), ...fields }] of all.entries()) {
    const updatedAt = new Date(Date.parse("2026-01-01") - index * 86_400_000).toISOString();
    const displayText = `Please help with: ${fields.title}`;
    const items = [{ id: "question", type: "userMessage", displayText }];
    const turns = [{ id: `${id}-1`, status: "completed" as const, startedAt: updatedAt, items }];
    chats.add({ id, createdAt: updatedAt, updatedAt, turns, ...fields });
  }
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
