import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { doRandomSteps } from "./random-steps.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Chat {
  title: string;
  archived: boolean;
  turns: number;
}

test("whatever is done to chats, the store has what a plain list would have, also after crashes", () =>
  doRandomSteps({
    steps: 60,
    begin: (chance) => {
      const root = mkdtempSync(join(tmpdir(), "chat-model-"));
      const open = () =>
        new ChatStore(root, {
          onProblem: (error) => {
            throw error;
          },
        });
      let store = open();
      /** What the store should tell, and what a crash should leave of it. */
      let chats = new Map<string, Chat>();
      let saved = new Map<string, Chat>();
      const save = () => void (saved = structuredClone(chats));
      const anyChat = () => chance.pick([...chats.keys()]);

      const change = (immediate: boolean) => {
        const id = anyChat();
        const expected = id && chats.get(id);
        if (!expected) return;
        const chat = store.get(id);
        chat.title = expected.title = `Title ${chance.below(1000)}`;
        chat.turns.push({ id: `${expected.turns}`, status: "completed", startedAt: "", items: [] });
        expected.turns += 1;
        store.changed(chat, immediate, chance.below(2) === 0);
        if (immediate) save();
      };

      return {
        steps: {
          create: () => {
            chats.set(store.create({}).id, { title: "New chat", archived: false, turns: 0 });
            save();
          },
          change: () => change(false),
          changeAtOnce: () => change(true),
          archiveRow: () => {
            const row = chance.pick(store.list(true));
            const expected = row && chats.get(row.id);
            if (!expected) return;
            store.changed({ ...row, archived: !row.archived });
            expected.archived = !expected.archived;
          },
          delete: () => {
            const id = anyChat();
            if (id === undefined) return;
            store.delete(id);
            chats.delete(id);
            save();
          },
          wait: () => {
            vi.advanceTimersByTime(500);
            save();
          },
          crash: () => {
            vi.clearAllTimers();
            store = open();
            chats = structuredClone(saved);
          },
        },
        compare: () => {
          const rows = store
            .summaries(true)
            .map(({ id, title, archived, turnCount }) => [
              id,
              { title, archived, turns: turnCount },
            ]);
          expect(new Map(rows as [string, Chat][])).toEqual(chats);
          // Sometimes a chat is opened, which must change nothing.
          const id = chance.below(4) === 0 ? anyChat() : undefined;
          const opened = id && store.get(id).turns.length;
          expect(opened).toBe(id && chats.get(id)?.turns);
        },
        end: () => {
          vi.clearAllTimers();
          rmSync(root, { recursive: true });
        },
      };
    },
  }));
