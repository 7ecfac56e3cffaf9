import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { collectGarbage } from "../doubles/garbage.ts";
import { ManualClock } from "../doubles/manual-clock.ts";
import { doRandomSteps } from "./random-steps.ts";

const restMs = 10 * 60_000;

/** Everything of a chat that the test changes. */
interface Chat {
  title: string;
  archived: boolean;
  /** The texts of the items of each turn. */
  turns: (string | undefined)[][];
}

const chatOf = ({ title, archived, turns }: ChatRecord): Chat => ({
  title,
  archived,
  turns: turns.map(({ items }) => items.map(({ text }) => text)),
});

test("whatever is done to chats, the store has what a plain list would have, also after crashes", () =>
  doRandomSteps({
    steps: 80,
    begin: (chance) => {
      const folder = mkdtempSync(join(tmpdir(), "chat-model-"));
      let root = join(folder, "0");
      let clock = new ManualClock();
      const open = () =>
        new ChatStore(root, {
          onProblem: (error) => {
            throw error;
          },
          clock,
        });
      let store = open();
      /** The states of each chat since it was last surely on disk. The last one is what the store must tell. */
      const states = new Map<string, Chat[]>();
      const note = (id: string, chat: Chat, isSaved: boolean) =>
        void states.set(id, [...(isSaved ? [] : (states.get(id) ?? [])), chat]);
      const anyChat = () => chance.pick([...states.keys()]) ?? "";
      let lastId = 0;

      /** Changes an open chat, and tells the store what `work` says. */
      const change =
        (work: (chat: ChatRecord) => Parameters<ChatStore["changed"]>[3] | undefined) =>
        async () => {
          const id = anyChat();
          if (!id) return;
          const chat = await store.open(id);
          // The store lets go of it while somebody still works on it.
          if (chance.below(4) === 0) await clock.pass(restMs);
          const isImmediate = chance.below(2) === 0;
          store.changed(chat, isImmediate, chance.below(2) === 0, work(chat));
          note(id, chatOf(chat), isImmediate);
        };
      const newItem = (): TurnItem => {
        lastId += 1;
        return { id: `${lastId}`, type: "agentMessage", text: `Text ${lastId}` };
      };
      const newTurn = (): TurnRecord => {
        const items = [newItem(), newItem()];
        return { id: `turn ${lastId}`, status: "completed", startedAt: "", items };
      };

      return {
        steps: {
          create: () => {
            const chat = store.create({});
            note(chat.id, chatOf(chat), true);
          },
          addTurns: change(({ turns }) => void turns.push(newTurn(), newTurn())),
          removeTurn: change(({ turns }) => void turns.splice(chance.below(2), 1)),
          stream: change(({ turns }) => {
            const turn = chance.pick(turns);
            const item = (turn && chance.pick(turn.items)) ?? newItem();
            if (!turn) return undefined;
            if (!turn.items.includes(item) || chance.below(2) === 0) turn.items.push(newItem());
            item.text += " and more";
            return { turn, items: [item, ...turn.items.slice(-1)] };
          }),
          renameTurn: change(({ turns }) => {
            const turn = turns.at(-1);
            if (!turn) return undefined;
            turn.id += "+";
            turn.items = turn.items.toReversed().slice(1);
            return { turn };
          }),
          setFields: () => {
            const id = anyChat();
            const chat = states.get(id)?.at(-1);
            if (!chat) return;
            const fields = { title: `Title ${chance.below(1000)}`, archived: !chat.archived };
            const isImmediate = chance.below(2) === 0;
            store.setFields(id, fields, isImmediate);
            note(id, { ...chat, ...fields }, isImmediate);
          },
          delete: () => {
            const id = anyChat();
            if (id) store.delete(id);
            states.delete(id);
          },
          rest: async () => {
            await clock.pass(restMs);
            await collectGarbage();
          },
          wait: () => void clock.pass(chance.below(2) * 500),
          goOn: () => new Promise((resolve) => setTimeout(resolve, chance.below(4))),
          stop: async () => {
            await store.stop();
            for (const [id, known] of states) states.set(id, known.slice(-1));
            store = open();
          },
          crash: async () => {
            const old = { store, root };
            root = join(folder, `${Number(root.slice(folder.length + 1)) + 1}`);
            // What the old store still writes doesn't reach the new place.
            cpSync(old.root, root, { recursive: true });
            clock = new ManualClock();
            store = open();
            for (const [id, known] of states) {
              const { title, archived, turnCount } = store.summary(id) ?? {};
              const found = chatOf(await store.open(id));
              expect({ ...found, turnCount }).toEqual({
                title,
                archived,
                turns: found.turns,
                turnCount: found.turns.length,
              });
              expect(known).toContainEqual(found);
              states.set(id, [found]);
            }
            await old.store.stop();
          },
        },
        compare: async () => {
          const rows = store
            .summaries(true)
            .map(({ id, title, archived, turnCount }) => [id, { title, archived, turnCount }]);
          const expected = [...states].map(([id, known]) => {
            const { title, archived, turns } = known.at(-1) as Chat;
            return [id, { title, archived, turnCount: turns.length }];
          });
          expect(Object.fromEntries(rows)).toEqual(Object.fromEntries(expected));
          // Sometimes a chat is opened, which must change nothing.
          const id = chance.below(4) === 0 ? anyChat() : "";
          const opened = id ? chatOf(await store.open(id)) : undefined;
          expect(opened).toEqual(states.get(id)?.at(-1));
        },
        end: async () => {
          await store.stop();
          rmSync(folder, { recursive: true });
        },
      };
    },
  }));
