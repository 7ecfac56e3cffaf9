import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ChatQueue } from "../../main/workbench/chats/chat-queue.ts";
import { doRandomSteps } from "./random-steps.ts";

const chatId = "chat";

test("whatever happens to a queue, each message goes out once and in its place", () =>
  doRandomSteps({
    steps: 80,
    begin: (chance) => {
      const root = mkdtempSync(join(tmpdir(), "queue-model-"));
      const sent: string[] = [];
      const open = () =>
        new ChatQueue({
          root,
          isBusy: () => false,
          send: ({ text }) => Promise.resolve({ turnId: `turn-${sent.push(text)}` }),
          onProblem: () => {},
        });
      let queue = open();

      const texts: string[] = [];
      let mode: "new" | "armed" | "paused" = "new";
      let isSending = false;
      const expectedSent: string[] = [];
      const deliver = () => {
        const [text] = texts;
        if (mode !== "armed" || isSending || text === undefined) return;
        isSending = true;
        expectedSent.push(text);
      };
      const endTurn = (status: "completed" | "failed") => () => {
        if (!isSending) return;
        queue.onTurnCompleted({ chatId, turnId: `turn-${sent.length}`, status });
        isSending = false;
        if (status === "completed") texts.shift();
        else mode = "paused";
        deliver();
      };
      /** A message that has not gone out yet: its id and place. */
      const anyWaiting = () => {
        const waiting = queue.state(chatId).items.slice(isSending ? 1 : 0);
        const place = chance.below(waiting.length || 1);
        return { id: waiting[place]?.id, index: place + (isSending ? 1 : 0) };
      };

      return {
        steps: {
          add: () => {
            if (texts.length === 30) return;
            const text = `message ${chance.below(1_000_000)}`;
            queue.enqueueForDelivery({ chatId, text });
            if (mode === "new" && texts.length === 0) mode = "armed";
            texts.push(text);
            deliver();
          },
          edit: () => {
            const { id, index } = anyWaiting();
            if (id) queue.edit(id, { text: (texts[index] = `edited ${chance.below(1_000_000)}`) });
          },
          remove: () => {
            const { id, index } = anyWaiting();
            if (!id) return;
            queue.remove(id);
            texts.splice(index, 1);
          },
          move: () => {
            const { id, index } = anyWaiting();
            if (!id) return;
            const target = chance.below(5);
            queue.reorder(chatId, id, target);
            const [text = ""] = texts.splice(index, 1);
            texts.splice(target + (isSending ? 1 : 0), 0, text);
          },
          pause: () => {
            queue.pause(chatId);
            mode = "paused";
          },
          resume: () => {
            queue.resume(chatId);
            mode = "armed";
            deliver();
          },
          complete: endTurn("completed"),
          fail: endTurn("failed"),
          restart: () => {
            queue = open();
            isSending = false;
            mode = texts.length > 0 ? "paused" : "new";
          },
        },
        compare: async () => {
          await new Promise(setImmediate);
          const state = queue.state(chatId);
          expect(state.items.map(({ text }) => text)).toEqual(texts);
          expect([state.armed, state.paused]).toEqual([mode === "armed", mode === "paused"]);
          expect(sent).toEqual(expectedSent);
        },
        end: () => rmSync(root, { recursive: true }),
      };
    },
  }));
