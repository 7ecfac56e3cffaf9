import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Extensions, noCodexHomes } from "../../main/workbench/extensions/extensions.ts";
import { Inventory } from "../../main/workbench/extensions/inventory/inventory.ts";
import { type Benchmark, inTurns, medianTime } from "./benchmark.ts";

export default [
  {
    what: "listing 300 skills and 40 servers, one of them hanging",
    against: "reading the skills' files",
    aim: 10,
    async measure() {
      const root = mkdtempSync(join(tmpdir(), "bench-extensions-"));
      const codex = () => ({
        ...noCodexHomes(root),
        startCodex: async () => {},
        askCodex: (
          _line: string,
          _method: string,
          { serverName: name } = {} as { serverName?: unknown },
        ) =>
          name === "server-0"
            ? new Promise<never>(() => {})
            : Promise.resolve({ data: [{ name, tools: {} }] }),
      });
      const extensions = new Extensions({
        root,
        codex,
        isAtWork: () => false,
        onProblem: () => {},
      });
      const files = Array.from({ length: 300 }, (_, index) => {
        const folder = join(root, "imported-skills", `skill-${index}`);
        mkdirSync(folder, { recursive: true });
        const file = join(folder, "SKILL.md");
        writeFileSync(
          file,
          `---\nname: skill-${index}\ndescription: What it does.\n---\n${"Text. ".repeat(500)}`,
        );
        return file;
      });
      extensions.skills.write(files.map((path) => ({ path, enabled: true })));
      const servers = Array.from({ length: 40 }, (_, index) => `server-${index}`);
      extensions.servers.write(
        Object.fromEntries(servers.map((name) => [name, { name, command: "serve", args: [] }])),
      );
      const inventory = new Inventory({
        root,
        extensions,
        customizations: { list: () => [] },
        codex,
        googleWorkspace: () => ({ isOffered: false, isConnected: false }),
        onNews: () => {},
      });
      // The first list waits a moment for the one that hangs.
      await inventory.list("new");
      try {
        return await inTurns(
          5,
          () => medianTime(9, () => inventory.list("new")),
          () => medianTime(9, () => files.map((file) => readFileSync(file, "utf8"))),
        );
      } finally {
        rmSync(root, { recursive: true });
      }
    },
  },
] satisfies Benchmark[];
