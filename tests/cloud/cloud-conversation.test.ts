import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { officeArchive } from "../doubles/office-archive.ts";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import type { Chat } from "../doubles/workspace-service/chats/chat.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "../road/person.ts";
import { bird, lake } from "../tools/media-files.ts";
import { startCloud } from "./cloud-program.ts";

const patience = { timeout: 30_000 };
const prompt = "Where should we start?";

let folder: string;
let service: WorkspaceService;
let environment: NodeJS.ProcessEnv;
const programs: RunningProgram[] = [];
let here: Person;
let there: Person;
let ada: Account;

/** A computer with files of its own. */
const filesOf = (name: string) => join(folder, `${name}-files`);

async function start(name: string): Promise<Person> {
  const home = join(folder, name);
  mkdirSync(filesOf(name));
  const program = await RunningProgram.start(home, [], { ...environment, HOME: filesOf(name) });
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

const newestChat = (): Promise<Chat> =>
  vi.waitFor(() => {
    const chat = ada.chats.list.all.findLast(({ document }) => document.turns.length > 0);
    expect(chat?.running).toBeDefined();
    return chat!;
  }, patience);

/** What the person has done stays for the test after it, as it does in life. */
test("two computers hold one conversation, while the service goes and comes back", async () => {
  here = await start("here");
  await programs[0]!.signIn("Ada");
  const uid = String(await programs[0]!.inPage("zundra.identity.status().then((s) => s.user.uid)"));
  ada = service.account(uid);

  await here.sees(prompt);
  await here.types("Where is the harbour?");
  await here.presses("Return");
  const chat = await newestChat();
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
  there = await start("there");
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

  // What was read before can be read without the service, also after a new start of the page. It is kept a moment later.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await service.leave();
  // The old page must not be taken for the new one.
  await programs[0]!.inPage("document.body.replaceChildren(); location.reload()");
  await here.sees("Up the hill.");
  await service.back();
  await here.types("Thanks!");
  await here.presses("Return");
  await vi.waitFor(() => expect(chat.document.turns).toHaveLength(3), patience);
  ada.chats.end(chat.id);
});

/** Waits until the picture itself is there, and not only its place. */
async function seesPicture(program: number, name: string): Promise<void> {
  const loaded = `[...document.images].some((image) => image.alt === "${name}" && image.naturalWidth)`;
  await vi.waitUntil(() => programs[program]!.inPage(loaded), patience);
}

const text = "<w:p><w:r><w:t>Boats come first</w:t></w:r></w:p>";
const plan = officeArchive([
  { name: "word/document.xml", text: `<w:document><w:body>${text}</w:body></w:document>` },
]);

test("a picture that is attached on one computer is seen, answered and saved on the other", async () => {
  writeFileSync(join(filesOf("here"), "bird.png"), bird);
  await here.clicks("New chat");
  await here.sees(prompt);
  await here.types("What is this?");
  await here.clicks("Add context");
  await here.clicks("Files");
  await here.chooses("bird");
  await seesPicture(0, "bird.png");
  await here.clicks("Send");
  const chat = await newestChat();
  chat.files.set("plan.docx", plan).set("lake.png", lake);
  chat.packed.set("lake.png", "zstd");
  ada.chats.say(chat.id, "A bird at the lake. See [the plan](plan.docx) and [the lake](lake.png).");
  ada.chats.end(chat.id);

  await there.clicks("What is this?");
  await there.sees("A bird at the lake.");
  await seesPicture(1, "bird.png");
  await there.clicks("the plan");
  await there.sees("Boats come first");
  await there.clicks("the lake");
  await seesPicture(1, "lake.png");
  await there.presses("Escape");
  await there.clicks("Preview bird.png");
  await there.clicks("Download image");
  await there.chooses("saved");
  const saved = join(filesOf("there"), "saved.png");
  await vi.waitFor(() => expect(readFileSync(saved).equals(bird)).toBe(true), patience);

  // Deleted elsewhere, it leaves nothing here.
  const copy = join(folder, "here/cloud-local-runtime", sha256(ada.uid), sha256(chat.id));
  mkdirSync(copy, { recursive: true });
  ada.chats.remove(chat.id);
  await vi.waitUntil(() => !existsSync(copy), patience);
});
