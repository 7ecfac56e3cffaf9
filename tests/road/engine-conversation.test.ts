import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type EngineDouble, installEngineDouble } from "../doubles/engine/engine-double.ts";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { RunningProgram } from "../program/running-program.ts";
import { newHome } from "./new-home.ts";
import { Person } from "./person.ts";

const prompt = "Ask Zundra to build, fix, or explain";

let home: string;
let garden: string;
let gemini: GeminiDouble;
let engine: EngineDouble;
let program: RunningProgram;
let ada: Person;

async function start(): Promise<void> {
  program = await RunningProgram.start(join(home, ".zundra"), [], { HOME: home });
  ada = new Person(program);
  await program.pageIsThere();
}

beforeAll(async () => {
  home = newHome();
  garden = join(home, "Garden");
  mkdirSync(garden);
  writeFileSync(join(garden, "beds.txt"), "carrots\nbeans\n");
  gemini = await startGeminiDouble();
  engine = installEngineDouble(join(home, "engine"), { version: "1.5.27" });
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  process.env.ZUNDRA_TEST_ENGINE = engine.executable;
  await start();
});
afterAll(async () => {
  delete process.env.ZUNDRA_TEST_ENGINE;
  await program.quit();
  await gemini.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

const run = (command: string) => ({ name: "run_command", args: { CommandLine: command } });
const write = (path: string, text: string) => ({
  name: "write_file",
  args: { TargetFile: path, CodeContent: text },
});

/** What the person has done stays for the test after it, as it does in life. */
test("the program's own engine does a piece of work in a folder", async () => {
  await program.signIn("Ada");
  await ada.clicks("Add API key");
  await ada.clicks("API key");
  await ada.types(gemini.key);
  await ada.clicks("Save key");
  await ada.sees("API key verified");
  await ada.presses("Escape");
  await ada.clicks("New project");
  await ada.chooses("Garden");
  await ada.sees("Gemini 4 Hydrogen");
  expect(await program.inPage("zundra.runtime.status()")).toEqual({
    phase: "ready",
    engine: "zundra-acp",
    version: "1.5.27",
    source: "local",
  });

  const beds = { name: "read_file", args: { AbsolutePath: join(garden, "beds.txt") } };
  const question = { question: "Which bed comes first?", options: ["Carrots", "Beans"] };
  gemini.script("Plan the spring", [
    { thought: "I read first.", calls: [beds] },
    { calls: [{ name: "ask_question", args: { questions: [question] } }] },
    { calls: [run("rm beds.txt")] },
    { calls: [write("plan.txt", "beans first\n"), run("sort beds.txt > sorted.txt")] },
    { text: "The **plan** is written." },
  ]);
  await ada.clicks(prompt);
  await ada.types("Plan the spring");
  await ada.clicks("Send");
  await ada.isAsked("Which bed comes first?");
  await ada.clicks("Beans");
  await ada.clicks("Send");
  await ada.isAsked("rm beds.txt");
  await ada.clicks("Deny");
  await ada.isAsked("sort beds.txt > sorted.txt");
  await ada.clicks("Allow once");
  await ada.sees("The plan is written.");
  await ada.seesNoMore("Working…");
  expect(existsSync(join(garden, "beds.txt"))).toBe(true);
  expect(readFileSync(join(garden, "plan.txt"), "utf8")).toBe("beans first\n");
  expect(engine.faults()).toEqual([]);
});

test("the engine is steered and stopped, and its work is taken back", async () => {
  gemini.script("Look for weeds", [
    { text: "I write them down.", calls: [write("weeds.txt", "dandelion\n")] },
    { text: "I wait for rain.", calls: [run("until [ -e rain ]; do sleep 0.1; done")] },
  ]);
  gemini.script("Only among the beans", [{ text: "I look further", ending: "hangs" }]);
  await ada.clicks(prompt);
  await ada.types("Look for weeds");
  await ada.presses("Return");
  await ada.isAsked("until [ -e rain ]");
  await ada.clicks("Allow once");
  await ada.seesNoMore("Needs your input");
  await ada.clicks(prompt);
  await ada.types("Only among the beans");
  await ada.presses("Return");
  await ada.clicks("Add to this turn 1");
  writeFileSync(join(garden, "rain"), "");
  await ada.sees("I look further");
  await ada.seesNoMore("After this reply");
  expect(JSON.stringify(gemini.contentRequests().at(-1))).toContain("Only among the beans");
  await ada.clicks("Stop");
  await ada.sees("Stopped");
  await ada.clicks("Restore checkpoint");
  await ada.clicks("Smart restore (keep external edits)");
  await ada.sees("Restored checkpoint");
  expect(existsSync(join(garden, "weeds.txt"))).toBe(false);
  expect(existsSync(join(garden, "plan.txt"))).toBe(true);
});

const invoke = (Role: string, Prompt: string) => ({
  name: "invoke_subagent",
  args: { TypeName: "gardener", Role, Prompt, Background: true },
});
const untilItRains = "echo pumping; until [ -e flood ]; do sleep 0.1; done";

test("helpers, a command that goes on and a search are seen and stopped, and all goes on after a restart", async () => {
  gemini.script("Share the work", [
    { calls: [invoke("Scout", "Look for slugs"), invoke("Digger", "Dig the bed")] },
    {
      calls: [
        { name: "search_web", args: { query: "slugs and beans" } },
        { name: "run_command", args: { CommandLine: untilItRains, Background: true } },
      ],
    },
    { text: "They are at work." },
  ]);
  gemini.script("Look for slugs", [{ text: "There are no slugs." }]);
  gemini.script("Dig the bed", [{ text: "I dig", ending: "hangs" }]);
  await ada.clicks(prompt);
  await ada.types("Share the work");
  await ada.presses("Return");
  await ada.isAsked("until [ -e flood ]");
  await ada.clicks("Allow once");
  await ada.sees("There are no slugs.");
  await ada.sees("They are at work.");
  await ada.clicks(untilItRains);
  await ada.clicks("Read output");
  await ada.sees("pumping\n");
  await ada.clicks("Stop task");
  await ada.clicks("Digger · gardener");
  await ada.clicks("Stop worker");
  await ada.seesNoMore("Working…");
  await program.kill();
  await start();
  await ada.sees("They are at work.");
  await ada.clicks(prompt);
  await ada.presses("ctrl+a");
  await ada.types("/tasks");
  await ada.presses("Return");
  await ada.sees("Local tasks");
  await ada.sees("There are no slugs.");

  gemini.script("Go on", [{ text: "I go on." }]);
  await ada.types("Go on");
  await ada.presses("Return");
  await ada.sees("I go on.");
  expect(engine.faults()).toEqual([]);
});

test("a Google account is connected, shows what is left of its AI plan, and pays for the next chat", async () => {
  engine.set({ scripts: [{ prompt: "Who pays?", steps: [{ text: "Your plan does." }] }] });
  const asked = gemini.contentRequests().length;
  await ada.presses("ctrl+comma");
  await ada.clicks("Account");
  await ada.clicks("Connect Google");
  await ada.sees("ana@example.com");
  await ada.clicks("Show details");
  await ada.sees("5-hour limit");
  await ada.presses("Escape");
  await ada.clicks("New chat");
  await ada.types("Who pays?");
  await ada.presses("Return");
  await ada.sees("Your plan does.");
  await ada.presses("ctrl+comma");
  await ada.clicks("Account");
  await ada.clicks("Disconnect");
  await ada.sees("Google AI Pro or Ultra");
  expect(gemini.contentRequests()).toHaveLength(asked);
  const sessions = join(home, ".zundra/google-account-sessions.json");
  await expect.poll(() => existsSync(sessions)).toBe(false);
  expect(engine.faults()).toEqual([]);
});
