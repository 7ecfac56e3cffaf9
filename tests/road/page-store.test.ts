import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkspaceApi } from "../../pages/workspace/store/workspace-api.ts";
import { createWorkspaceController } from "../../pages/workspace/store/workspace-controller.ts";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { RunningProgram } from "../program/running-program.ts";
import { realCodex } from "../real-codex.ts";

let home: string;
let gemini: GeminiDouble;
let program: RunningProgram;
let hearing: ReturnType<typeof setInterval>;

beforeEach(async () => {
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  home = mkdtempSync(join(tmpdir(), "zundra-road-"));
  gemini = await startGeminiDouble();
});
afterEach(async () => {
  clearInterval(hearing);
  vi.unstubAllGlobals();
  await program?.kill();
  await gemini.close();
  // A browser whose program was killed writes on for a moment.
  await vi.waitFor(() => rmSync(home, { recursive: true, force: true }), { timeout: 30_000 });
});

/** The page API of the program's first window, for a store that runs in this process. */
async function apiOfPage(): Promise<WorkspaceApi> {
  const members = (await program.inPage(
    `Object.fromEntries(
      Object.entries(zundra)
        .filter(([, group]) => typeof group === "object")
        .map(([name, group]) => [name, Object.keys(group)]),
    )`,
  )) as Record<string, string[]>;
  const listeners: ((...payload: unknown[]) => void)[] = [];
  await program.inPage("void (window.heard = [])");
  const listenTo = (name: string) => (listener: () => void) => {
    const id = listeners.push(listener) - 1;
    void program.inPage(`void ${name}((...payload) => heard.push([${id}, payload]))`);
    return () => undefined;
  };
  const ask =
    (name: string) =>
    (...args: unknown[]) =>
      program.inPage(`${name}(...${JSON.stringify(args)})`);
  const hear = async () => {
    const heard = await program.inPage("heard.splice(0)").catch(() => []);
    for (const [id, payload] of heard as [number, unknown[]][]) listeners[id]?.(...payload);
  };
  hearing = setInterval(() => void hear(), 20);
  const groups = Object.entries(members).map(([group, names]) => [
    group,
    Object.fromEntries(
      names.map((name) => {
        const member = `zundra.${group}.${name}`;
        return [name, /^on[A-Z]/.test(name) ? listenTo(member) : ask(member)];
      }),
    ),
  ]);
  return Object.fromEntries(groups) as WorkspaceApi;
}

test("the page's store talks with the real agent: it sends, edits and stops", async () => {
  const { executable } = await realCodex();
  gemini.script("Say hello", [{ text: "Hello." }]);
  gemini.script("Say goodbye", [{ text: "Goodbye." }]);
  gemini.script("Think for ever", [{ text: "Well", ending: "hangs" }]);
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  // This user has the agent already.
  const PATH = [dirname(executable), process.env.PATH].join(delimiter);
  program = await RunningProgram.start(join(home, ".zundra"), [], { PATH });
  await program.pageIsThere();
  await program.signIn("Ada");
  await program.inPage(`zundra.key.set(${JSON.stringify(gemini.key)})`);
  const store = createWorkspaceController(await apiOfPage());
  await store.boot();
  const { getSnapshot, sending, turns, composer } = store;
  expect(await store.agents.prepareAgent("zundra")).toBe(true);
  const answered = (text: string) =>
    vi.waitFor(
      () => {
        const turn = getSnapshot().chat?.turns.at(-1);
        expect([turn?.status, turn?.items.at(-1)?.text]).toEqual(["completed", text]);
      },
      { timeout: 60_000 },
    );

  composer.setDraft("Say hello");
  await sending.send();
  expect(getSnapshot()).toMatchObject({ draft: "", notice: null });
  await answered("Hello.");

  expect(await turns.editTurn(getSnapshot().chat?.turns[0]?.id ?? "", "Say goodbye")).toBe(true);
  await answered("Goodbye.");
  expect(getSnapshot().chat?.turns).toHaveLength(1);

  composer.setDraft("Think for ever");
  await sending.send();
  await turns.stopCurrent();
  await vi.waitFor(() => expect(getSnapshot().chats[0]?.status).toBe("idle"));
  const { chat } = (await program.inPage(`zundra.chats.get("${getSnapshot().selected}")`)) as {
    chat: { turns: { status: string }[] };
  };
  expect(chat.turns.at(-1)?.status).toBe("interrupted");
  store.destroy();
}, 180_000);
