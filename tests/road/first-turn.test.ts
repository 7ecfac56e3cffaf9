import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { RunningProgram } from "../program/running-program.ts";
import { realCodex } from "../real-codex.ts";

let home: string;
let gemini: GeminiDouble;
let program: RunningProgram;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "zundra-road-"));
  gemini = await startGeminiDouble();
});
afterEach(async () => {
  await program?.kill();
  await gemini.close();
  rmSync(home, { recursive: true, force: true });
});

test("a message gets its answer from the real agent", { timeout: 180_000 }, async () => {
  await realCodex();
  gemini.script("Say hello", [{ text: "Hello from the model." }]);
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  program = await RunningProgram.start(home);
  await program.pageIsThere();
  await program.signIn("Ada");
  const t0 = Date.now();
  const log = (what: string, value: unknown) =>
    console.log(Date.now() - t0, what, JSON.stringify(value)?.slice(0, 600));
  log("status", await program.inPage("zundra.agents.status()"));
  log("key", await program.inPage(`zundra.key.set(${JSON.stringify(gemini.key)})`));
  log("prepare", await program.inPage("zundra.agents.prepare('zundra')").catch(String));
  const chat = (await program.inPage("zundra.chats.create({})")) as { id: string };
  log("chat", chat);
  log("send", await program.inPage(`zundra.chats.send("${chat.id}", "Say hello")`).catch(String));
  const read = () =>
    program.inPage(`zundra.chats.get("${chat.id}").then(({ chat }) => chat)`) as Promise<{
      status: string;
      turns: { status: string; items: { type: string; text?: string }[] }[];
    }>;
  await vi.waitUntil(async () => (await read()).status !== "running", { timeout: 60_000 });
  const { turns } = await read();
  log("turns", turns);
  console.log(program.output);
  expect(turns[0]?.items.at(-1)?.text).toBe("Hello from the model.");
});
