import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { beforeAll, expect, test } from "vitest";
import { claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { realAgent } from "../real-agents.ts";

beforeAll(async () => {
  await realAgent("codex");
  await realAgent("claude");
}, 180_000);

const question = "Which list shall I tidy first?";
const options = [
  { label: "Shopping", description: "It is the longest." },
  { label: "Garden", description: "It is the oldest." },
];
const answer = `Both lists are **tidy** now:

| List | Lines |
|---|---|
| shopping.txt | 2 |
| garden.txt | 1 |

\`\`\`sh
cat shopping.txt
\`\`\``;

/** How each agent calls the tools for the same work. */
const agents = {
  codex: {
    open: codexWorkbench,
    chat: {},
    look: () => ({ name: "exec_command", args: { cmd: "cat shopping.txt" } }),
    change: (_folder: string, file: string, text: string) => ({
      name: "apply_patch",
      args: { input: `*** Begin Patch\n*** Add File: ${file}\n+${text}\n*** End Patch` },
    }),
    ask: {
      name: "request_user_input",
      args: { questions: [{ id: "first", header: "Order", question, options }] },
    },
  },
  claude: {
    open: claudeWorkbench,
    chat: { model: "gemini-4-neon" },
    look: (folder: string) => ({ name: "Bash", args: { command: `cat ${folder}/shopping.txt` } }),
    change: (folder: string, file: string, text: string) => ({
      name: "Write",
      args: { file_path: join(folder, file), content: `${text}\n` },
    }),
    ask: {
      name: "AskUserQuestion",
      args: { questions: [{ header: "Order", question, options, multiSelect: false }] },
    },
  },
} as const;

test.each(["codex", "claude"] as const)(
  "%s still does what the transcript's recorded turns show",
  async (name) => {
    const { open, chat, look, change, ask } = agents[name];
    const bench = await open();
    const { folder, gemini, workbench } = bench;
    writeFileSync(join(folder, "shopping.txt"), "milk\nbread\n");
    gemini.script("Tidy", [
      { thought: "Two lists. I ask which one comes first.", calls: [ask] },
      { thought: "Now I look.", text: "I look at the shopping list.", calls: [look(folder)] },
      { calls: [change(folder, "garden.txt", "roses")] },
      { calls: [change(folder, "secret.txt", "nothing")] },
      { text: answer },
    ]);
    gemini.script("Wait", [{ text: "I begin, and then", ending: "hangs" }]);
    const { id } = bench.chat(chat);

    const first = bench.take(id, "Tidy my lists");
    const asked = await bench.asked();
    const [{ id: questionId }] = asked.params.questions as [{ id: string }];
    const answers = { [questionId]: "Shopping" };
    await workbench.requests.answer(asked.id, { decision: "accept", answers });
    for (const decision of ["accept", "decline"] as const) {
      await workbench.requests.answer((await bench.asked()).id, { decision });
    }
    const turns = [await first];
    const second = bench.take(id, "Wait a moment");
    await expect
      .poll(() => workbench.store.get(id).turns[1]?.items.at(-1)?.text, { timeout: 20_000 })
      .toContain("and then");
    await workbench.steering.interrupt(id);
    turns.push(await second);

    const recorded = `${JSON.stringify(withoutChance(turns, folder, bench.root), null, 2)}\n`;
    await expect(recorded).toMatchFileSnapshot(`../doubles/turns/${name}.json`);
  },
);

const byChance = /(?<=(?:rs|msg|call)_)[\da-f]{12,}|[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}/g;

/** The same each time: without what depends on this computer, the day and the size of requests. */
function withoutChance(turns: TurnRecord[], folder: string, root: string): unknown {
  const names: string[] = [];
  const text = JSON.stringify(turns)
    .replaceAll(folder, "/home/ada/lists")
    .replaceAll(root, "/home/ada/.config/zundra")
    .replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, "2026-12-24T09:00:00.000Z")
    .replace(/(?<="processId":")\d+/g, "1")
    .replace(/(?<=Tokens":)\d\d+/g, "1000")
    .replace(/(?<=_call-)[\da-f]{8}/g, "0")
    .replace(byChance, (id) => {
      if (!names.includes(id)) names.push(id);
      return `${names.indexOf(id) + 1}`;
    });
  return JSON.parse(text);
}
