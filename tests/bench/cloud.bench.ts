import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { startCloud } from "../cloud/cloud-program.ts";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import type { Inside } from "../program/program-under-test.ts";
import { RunningProgram } from "../program/running-program.ts";
import { type Benchmark, inTurns, timeOpening } from "./benchmark.ts";

const chatCount = 300;
const titles = Array.from({ length: chatCount }, (_, number) => `Conversation ${number}`);
const newest = titles.at(-1) ?? "";

const folder = mkdtempSync(join(tmpdir(), "cloud-bench-"));
process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/** Runs in the program: resolves when its window shows the text. */
async function shown({ shell }: Inside, text: string): Promise<true> {
  const look = `document.body.textContent.includes(${JSON.stringify(text)})`;
  for (;;) {
    const [window] = shell.windows.all();
    if (await window?.contents.evaluate(look).catch(() => false)) return true;
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}

const start = (home: string, environment = {}) =>
  RunningProgram.start(join(folder, home), [], environment);

async function openList(home: string, environment = {}) {
  const program = await start(home, environment);
  await program.do(shown, newest);
  return {
    async close() {
      await program.quit();
    },
  };
}

async function signIn(home: string, environment = {}): Promise<RunningProgram> {
  const program = await start(home, environment);
  await program.do(shown, "Welcome to Zundra");
  await program.signIn("Ada");
  return program;
}

/** Of somebody whose chats are all on this computer. */
async function prepareLocalHome(): Promise<void> {
  await (await signIn("local")).quit();
  const store = new ChatStore(join(folder, "local"), {
    onProblem(error) {
      throw error;
    },
  });
  for (const title of titles) {
    const chat = store.create({});
    chat.title = title;
    store.changed(chat, true);
  }
  await store.flush();
}

/** What the service keeps for whoever is signed in. It tells their page of changes from now on. */
async function accountOf(program: RunningProgram, service: WorkspaceService): Promise<Account> {
  const uid = await program.inPage("zundra.identity.status().then(({ user }) => user.uid)");
  const account = service.account(String(uid));
  while (account.pages.count === 0) await sleep(20);
  return account;
}

export default [
  {
    what: `From the start to ${chatCount} chats of the cloud, read before`,
    against: "the same without a service",
    aim: 1.3,
    async measure() {
      await prepareLocalHome();
      const { service, environment } = await startCloud();
      const program = await signIn("cloud", environment);
      const account = await accountOf(program, service);
      for (const title of titles) account.chats.add({ title });
      account.pages.changed();
      await program.do(shown, newest);
      await program.quit();
      const times = await inTurns(
        7,
        () => timeOpening(() => openList("cloud", environment)),
        () => timeOpening(() => openList("local")),
      );
      await service.close();
      return times;
    },
  },
] satisfies Benchmark[];
