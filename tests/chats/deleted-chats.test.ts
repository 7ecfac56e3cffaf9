import { spawnSync } from "node:child_process";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { beforeAll, expect, test, vi } from "vitest";
import { allAgentsWorkbench } from "../agent-workbench.ts";
import { realClaude } from "../real-claude.ts";
import { realCodex } from "../real-codex.ts";

vi.setConfig({ testTimeout: 180_000 });

beforeAll(async () => {
  await Promise.all([realCodex(), realClaude()]);
}, 180_000);

const word = "quolbertine";

const filesWithWord = (folder: string) =>
  spawnSync("grep", ["-rlaF", "--exclude-dir=.engine-bundle", word, folder], { encoding: "utf8" })
    .stdout.split("\n")
    .filter(Boolean);

test.for([{ agents: "run" }, { agents: "were ended" }])(
  "of a deleted chat no word is left, while its agents $agents",
  async ({ agents }) => {
    const bench = await allAgentsWorkbench();
    const { gemini, root } = bench;
    const write = `echo ${word} > made.txt`;
    gemini.script(`My ${word}`, [
      { thought: `A ${word}!`, calls: [{ name: "exec_command", args: { cmd: write } }] },
      { calls: [{ name: "multi_agent_v1__spawn_agent", args: { message: `Help: ${word}` } }] },
      { text: `So ${word}.` },
    ]);
    const helper = { description: word, prompt: `Help: ${word}` };
    bench.maker.claude.script("More", [{ calls: [{ name: "Agent", args: helper }] }, { text: "" }]);
    const other = bench.chat();
    await bench.take(other.id, "Hello");
    const given = join(bench.folder, "given.txt");
    writeFileSync(given, word);

    const { id, cwd = "" } = bench.workbench.chats.create({ permission: "full" });
    const { actions, files, settings, turns } = bench.workbench;
    const ended = bench.ending(id);
    const attachments = await files.attachments.attach(id, [given]);
    await turns.send(id, { text: `My ${word}`, attachments });
    const { id: turnId } = await ended;
    await actions.fork(id, { turnId, before: true, inPlace: true });
    await bench.take(id, `My ${word}`);
    for (const [agent, model] of [
      ["claude", "gemini-4-neon"],
      ["claude", "claude-sonnet-5-5"],
      ["codex", "gpt-5.5"],
      ["zundra", "gemini-4-neon"],
    ] as const) {
      await settings.update(id, { agent, model, title: `The ${word} of ${agent}` });
      expect(await bench.take(id, `More ${word}`)).toMatchObject({ status: "completed" });
    }
    const copy = (await actions.fork(id)) as ChatRecord;
    expect(filesWithWord(root).length).toBeGreaterThan(10);
    expect(await bench.workbench.chats.ownFiles(id)).toBe(0);

    if (agents === "were ended") await bench.restart();
    const { chats, remains } = bench.workbench;
    await chats.delete(id);
    await remains.erase();
    // It went on from the chat's own session.
    const next = await bench.take(copy.id, "And you?");
    expect(next).toMatchObject({ status: "completed", handoff: { turns: 5 } });
    expect(existsSync(cwd)).toBe(true);
    expect(await chats.ownFiles(copy.id)).toBe(1);
    if (agents === "were ended") await bench.restart();
    await bench.workbench.chats.delete(copy.id);
    await bench.workbench.remains.erase();

    expect(filesWithWord(root)).toEqual([]);
    expect(bench.problems).toEqual([]);
    expect(await bench.take(other.id, "Still there?")).not.toHaveProperty("handoff");
  },
);
