import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { doRandomSteps } from "../chats/random-steps.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";

interface ModelTurn {
  /** The user's messages. */
  texts: string[];
  status: string;
}

/** The test ends its turns. */
const playByHand = () => new ScriptedRuntime(() => new Promise(() => undefined));

test("whatever happens to a chat, each message becomes one turn, and each turn ends", () =>
  doRandomSteps({
    steps: 40,
    begin: (chance) => {
      let agent = playByHand();
      let bench = testWorkbench(agent);
      const { id: chatId } = bench.workbench.chats.create();
      const playing = () => agent.turns.get(chatId);

      let turns: ModelTurn[] = [];
      let isRunning = false;
      /** The id of the question that the running turn waits for. */
      let question: string | undefined;
      const queue: string[] = [];
      let mode: "new" | "armed" | "paused" = "new";
      /** The running turn delivers the first queued message. */
      let isQueued = false;

      const newText = () => `message ${chance.below(1_000_000)}`;
      const begin = (text: string) => {
        turns.push({ texts: [text], status: "inProgress" });
        isRunning = true;
      };
      const deliver = () => {
        const [text] = queue;
        if (isRunning || mode !== "armed" || text === undefined) return;
        begin(text);
        isQueued = true;
      };
      /** `forQueue`: what the queue makes of it. */
      const end = (status: string, forQueue = status) => {
        if (!isRunning) return;
        turns.at(-1)!.status = status;
        isRunning = false;
        question = undefined;
        if (forQueue !== "completed") mode = "paused";
        else if (isQueued) queue.shift();
        isQueued = false;
      };
      const played = async () => {
        await expect.poll(() => playing() !== undefined || !isRunning).toBe(true);
        return playing();
      };

      return {
        steps: {
          send: async () => {
            const text = newText();
            const isRefused = await bench.workbench.turns.send(chatId, { text }).then(
              () => false,
              (error: Error) => error.message.includes("still working"),
            );
            expect(isRefused).toBe(isRunning);
            if (!isRefused) begin(text);
          },
          complete: async () => {
            (await played())?.end();
            end("completed");
            deliver();
          },
          fail: async () => {
            (await played())?.end("failed", "No luck.");
            end("failed");
          },
          stop: async () => {
            await bench.workbench.steering.interrupt(chatId);
            end("interrupted");
            mode = "paused";
          },
          ask: async () => {
            if (!isRunning || question) return;
            question = `question-${chance.below(1_000_000)}`;
            void (await played())?.ask("item/tool/requestApproval", {}, question);
          },
          answer: async () => {
            const [request] = bench.workbench.requests.pending();
            expect(Boolean(request)).toBe(question !== undefined);
            if (!request) return;
            await bench.workbench.requests.answer(request.id, { decision: "accept" });
            question = undefined;
          },
          steer: async () => {
            const text = newText();
            await played();
            await bench.workbench.steering.steer(chatId, text);
            if (isRunning && !question) turns.at(-1)!.texts.push(text);
            else {
              end("interrupted", "completed");
              begin(text);
            }
          },
          enqueue: () => {
            if (queue.length === 30) return;
            const text = newText();
            bench.workbench.queue.enqueueForDelivery({ chatId, text });
            if (mode === "new" && queue.length === 0) mode = "armed";
            queue.push(text);
            deliver();
          },
          resume: () => {
            bench.workbench.queue.resume(chatId);
            mode = "armed";
            deliver();
          },
          sendQueuedNow: async () => {
            const place = chance.below(queue.length || 1);
            const [item] = bench.workbench.queue.state(chatId).items.slice(place);
            if (!item || (isQueued && place === 0)) return;
            await played();
            await bench.workbench.steering.interruptQueued(chatId, item.id);
            const wasQueued = isQueued;
            end("interrupted", "completed");
            queue.splice(wasQueued ? place - 1 : place, 1);
            begin(item.text);
          },
          edit: async () => {
            const place = chance.below(turns.length || 1);
            const turn = bench.workbench.store.get(chatId).turns[place];
            if (isRunning || !turn) return;
            const options = { turnId: turn.id, before: true, inPlace: true };
            await bench.workbench.actions.fork(chatId, options);
            turns = turns.slice(0, place);
            deliver();
            if (isRunning) return;
            const text = newText();
            await bench.workbench.turns.send(chatId, { text });
            begin(text);
          },
          kill: async () => {
            const home = mkdtempSync(join(tmpdir(), "zundra-killed-"));
            cpSync(bench.root, home, { recursive: true });
            await bench.close();
            agent = playByHand();
            bench = testWorkbench(agent, {}, home);
            await bench.workbench.store.open(chatId);
            end("interrupted");
            mode = queue.length > 0 ? "paused" : "new";
          },
        },
        compare: async () => {
          const expected = {
            problems: [],
            turns,
            queue,
            isBusy: isRunning,
            isWaiting: question !== undefined,
          };
          const { workbench, problems } = bench;
          const actual = () => {
            const chat = workbench.store.get(chatId);
            return {
              problems,
              turns: chat.turns.map(({ items, status }) => ({
                texts: items.flatMap(({ type, text }) => (type === "userMessage" ? text : [])),
                status,
              })),
              queue: workbench.queue.state(chatId).items.map(({ text }) => text),
              isBusy: workbench.turns.isBusy(chatId),
              isWaiting: chat.status === "waiting",
            };
          };
          await expect.poll(actual, { interval: 2 }).toEqual(expected);
        },
        end: async () => {
          await bench.close();
          rmSync(bench.root, { recursive: true, force: true });
        },
      };
    },
  }));
