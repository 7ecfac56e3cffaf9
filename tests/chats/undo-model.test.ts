import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { CheckpointStore } from "../../main/workbench/checkpoints/checkpoint-store.ts";
import { doRandomSteps } from "./random-steps.ts";

const names = ["a.txt", "b.txt", "c/d.txt"];

test("an undo takes back what the agent did, and no line that the user wrote", () =>
  doRandomSteps({
    steps: 25,
    begin: (chance) => {
      const root = mkdtempSync(join(tmpdir(), "undo-model-"));
      const folder = join(root, "project");
      mkdirSync(join(folder, "c"), { recursive: true });
      const store = new CheckpointStore(join(root, "support"));
      let lineCount = 0;
      let turns: TurnRecord[] = [];
      /** What each turn found, as long as only the agent has changed anything since. */
      let found: (Map<string, string> | undefined)[] = [];

      const contents = () => {
        const files = readdirSync(folder, { recursive: true, withFileTypes: true });
        const paths = files.flatMap((file) =>
          file.isFile() ? join(file.parentPath, file.name) : [],
        );
        return new Map(paths.map((path) => [path, readFileSync(path, "utf8")]));
      };
      /** Adds, changes and removes lines, or the whole file. */
      const edit = (author: string) => {
        const path = join(folder, chance.pick(names) ?? "");
        const text = contents().get(path);
        const lines = text?.split("\n") ?? [];
        for (let edits = chance.below(3); edits >= 0; edits -= 1) {
          lineCount += 1;
          const removed = chance.below(3) === 0 ? 1 : 0;
          lines.splice(chance.below(lines.length + 1), removed, `${author} ${lineCount}`);
        }
        mkdirSync(join(folder, "c"), { recursive: true });
        if (text !== undefined && chance.below(8) === 0) rmSync(path);
        else writeFileSync(path, lines.join("\n"));
        return `echo '${lines.join("\n")}' > ${path}`;
      };
      const runTurn = async (items: TurnItem[], work: () => void) => {
        const turn = { id: `${turns.length}`, status: "completed", startedAt: "", items } as const;
        turns.push({ ...turn, items });
        await store.beginTurn("chat", folder, "folder");
        const before = contents();
        work();
        await store.finalizeTurn("chat", turns.at(-1), folder, "folder");
        return before;
      };

      return {
        steps: {
          userEdits: () => {
            edit("user");
            found = found.map(() => undefined);
          },
          agentEdits: async () => {
            const item: TurnItem = { id: "command", type: "commandExecution" };
            found.push(await runTurn([item], () => (item.command = edit("agent"))));
          },
          userEditsWhileAgentLooks: async () => {
            await runTurn([], () => edit("user"));
            found = [...found, undefined].map(() => undefined);
          },
          undo: async () => {
            const first = chance.below(turns.length || 1);
            const before = contents();
            await store.executeRestore({
              chat: { id: "chat", cwd: folder, turns },
              turnId: `${first}`,
              mode: "smart",
            });
            const after = contents();
            for (const [path, text] of before) {
              const own = text.split("\n").filter((line) => line.startsWith("user"));
              expect(after.get(path)?.split("\n") ?? []).toEqual(expect.arrayContaining(own));
            }
            expect(found[first] ?? after).toEqual(after);
            turns = turns.slice(0, first);
            // A conflict may have left something of what was undone.
            found = found.slice(0, first).map((earlier) => (found[first] ? earlier : undefined));
          },
        },
        compare: () => undefined,
        end: () => rmSync(root, { recursive: true }),
      };
    },
  }));
