import { cpSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "../road/person.ts";
import { startCloud } from "./cloud-program.ts";

const patience = { timeout: 30_000 };
const prompt = "Where should we start?";

let folder: string;
let service: WorkspaceService;
let environment: NodeJS.ProcessEnv;
const programs: RunningProgram[] = [];

async function start(name: string): Promise<Person> {
  const home = join(folder, name);
  const program = await RunningProgram.start(home, [], environment);
  programs.push(program);
  await program.pageIsThere();
  return new Person(program);
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "cloud-"));
  ({ service, environment } = await startCloud());
});
afterAll(async () => {
  for (const program of programs) await program.quit();
  await service.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test("two computers hold one conversation, while the service goes and comes back", async () => {
  const here = await start("here");
  await programs[0]!.signIn("Ada");
  const uid = String(await programs[0]!.inPage("zundra.identity.status().then((s) => s.user.uid)"));
  const ada: Account = service.account(uid);

  await here.sees(prompt);
  await here.types("Where is the harbour?");
  await here.presses("Return");
  const chat = await vi.waitFor(() => {
    const [known] = ada.chats.list.all.filter(({ document }) => document.turns.length > 0);
    expect(known).toBeDefined();
    return known!;
  }, patience);
  const item = ada.chats.item(chat.id, { type: "agentMessage", text: "", status: "inProgress" });
  ada.chats.grow(chat.id, item, "Down the ");
  await here.sees("Down the");

  await service.leave();
  ada.chats.grow(chat.id, item, "hill, ");
  await service.back();
  ada.chats.grow(chat.id, item, "past the mill.");
  ada.chats.end(chat.id);
  await here.sees("Down the hill, past the mill.");

  // The same person at another computer.
  mkdirSync(join(folder, "there"), { mode: 0o700 });
  cpSync(join(folder, "here", "identity"), join(folder, "there", "identity"), { recursive: true });
  const there = await start("there");
  await programs[1]!.signIn("Ada");
  await there.clicks("Where is the harbour?");
  await there.sees("Down the hill, past the mill.");
  await there.types("And the station?");
  await there.presses("Return");
  // A window behind another one draws nothing new.
  await here.clicks("Where is the harbour?");
  await here.sees("And the station?");
  await vi.waitFor(() => ada.chats.say(chat.id, "Up the hill."), patience);
  ada.chats.end(chat.id);
  await here.sees("Up the hill.");

  // What was read before can be read without the service, also after a new start of the page.
  await service.leave();
  await programs[0]!.inPage("location.reload()");
  await here.sees("Up the hill.");
  await service.back();
  await here.types("Thanks!");
  await here.presses("Return");
  await vi.waitFor(() => expect(chat.document.turns).toHaveLength(3), patience);
});
