import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { RunningProgram } from "../program/running-program.ts";
import { realCodex } from "../real-codex.ts";
import { Person } from "./person.ts";

let home: string;
let gemini: GeminiDouble;
let program: RunningProgram;
let ada: Person;

async function start(): Promise<void> {
  program = await RunningProgram.start(home);
  ada = new Person(program);
  await program.pageIsThere();
}

beforeEach(async () => {
  // Commands run in no sandbox below the system's temporary folder.
  mkdirSync(join(homedir(), ".cache"), { recursive: true });
  home = mkdtempSync(join(homedir(), ".cache", "zundra-road-"));
  gemini = await startGeminiDouble();
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  await realCodex();
});
afterEach(async () => {
  await program.kill();
  await gemini.close();
  rmSync(home, { recursive: true, force: true });
});

test("somebody starts for the first time, and minutes later an agent has done a piece of work", async () => {
  gemini.script("Write a note", [
    {
      text: "I write it now.",
      calls: [{ name: "exec_command", args: { cmd: "echo hello > note.txt" } }],
    },
    { text: "The note is written." },
  ]);
  await start();
  await program.signIn("Ada");

  await ada.sees("No active Gemini source");
  await ada.clicks("Add API key");
  await ada.clicks("Gemini API key");
  await ada.types(gemini.key);
  await ada.clicks("Save");
  await ada.presses("Escape");

  await ada.clicks("Prepare");
  await ada.clicks("Ask Zundra");
  await ada.types("Write a note");
  await ada.presses("Return");
  await ada.sees("The note is written.");
  const { cwd } = (await program.inPage("zundra.chats.list().then(([chat]) => chat)")) as {
    cwd: string;
  };
  expect(readFileSync(join(cwd, "note.txt"), "utf8")).toBe("hello\n");

  await ada.types("Half a thought");
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await program.kill();
  await start();
  await ada.sees("The note is written.");
  expect(existsSync(join(cwd, "note.txt"))).toBe(true);
  writeFileSync(join(cwd, "seen"), "");
});
