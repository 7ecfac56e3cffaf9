import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { engineWorkbench } from "../engine-workbench.ts";

const write = (path: string, text: string) => ({
  name: "write_file",
  args: { TargetFile: path, CodeContent: text },
});
const run = (command: string) => ({ name: "run_command", args: { CommandLine: command } });

test("the engine asks before it writes, is stopped, and goes on after a restart", async () => {
  const bench = await engineWorkbench();
  const { gemini, folder, engine } = bench;
  gemini.script("Write the news", [
    { thought: "I write.", calls: [write("news.txt", "new\n")] },
    { calls: [write("more.txt", "more\n")] },
    { text: "One file is written." },
  ]);
  gemini.script("Run for ever", [
    { text: "I run.", calls: [run("echo begun > begun; sleep 33334")] },
  ]);
  const chat = bench.chat();
  let ending = bench.take(chat.id, "Write the news");
  const { requests } = bench.workbench;
  let request = await bench.asked();
  expect(request.params).toMatchObject({
    toolName: "write_file",
    changes: [{ path: join(folder, "news.txt") }],
  });
  await requests.answer(request.id, { decision: "accept" });
  request = await bench.asked();
  await requests.answer(request.id, { decision: "decline" });
  let turn = await ending;
  const shown = () => turn.items.map(({ type, status }) => `${type} ${status}`);
  expect([turn.status, ...shown()]).toEqual([
    "completed",
    "userMessage undefined",
    "reasoning completed",
    "fileChange completed",
    "approvalReceipt completed",
    "fileChange declined",
    "approvalReceipt completed",
    "agentMessage completed",
  ]);
  expect(readFileSync(join(folder, "news.txt"), "utf8")).toBe("new\n");
  expect(existsSync(join(folder, "more.txt"))).toBe(false);

  ending = bench.take(chat.id, "Run for ever");
  request = await bench.asked();
  await requests.answer(request.id, { decision: "accept" });
  await vi.waitUntil(() => existsSync(join(folder, "begun")), { timeout: 20_000 });
  await bench.workbench.steering.interrupt(chat.id);
  turn = await ending;
  expect([turn.status, ...shown()]).toEqual([
    "interrupted",
    "userMessage undefined",
    "agentMessage completed",
    "commandExecution interrupted",
    "approvalReceipt completed",
  ]);

  await bench.restart();
  await bench.take(chat.id, "Go on");
  const starts = engine
    .record("received")
    .map(({ message }) => (message as { method: string }).method);
  expect(starts.filter((method) => /new|resume/.test(method))).toEqual([
    "session/new",
    "session/resume",
    "session/resume",
  ]);
  expect(JSON.stringify(gemini.requests.at(-1)?.body)).toContain("One file is written.");

  const home = join(bench.sessions.gemini, "acp", engine.version, chat.id);
  expect(existsSync(home)).toBe(true);
  await bench.workbench.chats.delete(chat.id);
  await vi.waitUntil(() => !existsSync(home));
  expect(engine.faults()).toEqual([]);
  expect(bench.problems).toEqual([]);
});

test("a helper of the engine's asks the user, and the turn lasts as long as it works", async () => {
  const bench = await engineWorkbench();
  const { gemini, folder, engine } = bench;
  const helper = { TypeName: "research", Role: "Counter", Prompt: "Count them", Background: true };
  const question = { question: "Which ones?", options: ["Beans", "Carrots"] };
  gemini.script("Delegate", [
    { calls: [{ name: "invoke_subagent", args: helper }] },
    { text: "Somebody counts." },
  ]);
  gemini.script("Count them", [
    { calls: [{ name: "ask_question", args: { questions: [question] } }] },
  ]);
  gemini.script("The user answered your questions", [
    { calls: [run("echo 11 > beans.txt")] },
    { calls: [{ name: "finish", args: { result: "Eleven." } }] },
  ]);
  const chat = bench.chat({ permission: "edit" });
  const ending = bench.take(chat.id, "Delegate this");
  const { requests } = bench.workbench;
  const asked = await bench.asked();
  expect(asked.params).toMatchObject({ questions: [{ question: "Which ones?" }] });
  const twoAnswers = { q0: { selectedOptionIds: ["o0", "o1"] } };
  const answer = requests.answer(asked.id, { decision: "accept", questionAnswers: twoAnswers });
  await expect(answer).rejects.toThrow("Choose the requested number of answers.");
  const questionAnswers = { q0: { selectedOptionIds: ["o0"] } };
  await requests.answer(asked.id, { decision: "accept", questionAnswers });
  // A command can do anything, so the leave to edit files is none for it.
  const command = await bench.asked();
  expect(command.params).toMatchObject({ command: "echo 11 > beans.txt" });
  await requests.answer(command.id, { decision: "accept" });
  const turn = await ending;
  const [item] = turn.items.filter(({ items }) => items);
  expect([turn.status, item?.status, item?.text]).toEqual(["completed", "completed", "Eleven."]);
  expect(item?.items).toMatchObject([
    { tool: "ask_question", questions: [{ answers: ["Beans"] }] },
    { type: "commandExecution", status: "completed" },
    { tool: "finish" },
  ]);
  expect(readFileSync(join(folder, "beans.txt"), "utf8")).toBe("11\n");
  expect(engine.faults()).toEqual([]);
});
