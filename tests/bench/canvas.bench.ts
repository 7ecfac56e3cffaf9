import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { ChatFiles } from "../../main/workbench/files/chat-files.ts";
import { officeArchive } from "../doubles/office-archive.ts";
import { type Benchmark, medianTime, middleOf } from "./benchmark.ts";
import { openBenchPage } from "./bench-page.ts";

const frame = 1000 / 60;

const inPage = (what: string, script: string, limit: number): Benchmark => ({
  what: `Beside a chat: ${what}`,
  against: limit === frame ? "a frame" : `${limit} ms`,
  aim: 1,
  async measure() {
    const page = await openBenchPage("canvas.html");
    await page.locator("#app").waitFor();
    const ours = await middleOf(() => page.evaluate<number>(script));
    await page.context().browser()?.close();
    return { ours, theirs: limit };
  },
});

const home = realpathSync(mkdtempSync(join(tmpdir(), "canvas-bench-")));
process.once("exit", () => rmSync(home, { recursive: true, force: true }));

/** 100,000 people, as a spreadsheet program writes them. */
function workbook(): Buffer {
  const rows = Array.from(
    { length: 100_000 },
    (_none, row) =>
      `<row r="${row + 1}"><c r="A${row + 1}" t="s"><v>${row}</v></c>` +
      `<c r="B${row + 1}"><v>${row * 1.5}</v></c><c r="C${row + 1}"><v>${row}</v></c></row>`,
  );
  const words = rows.map((_row, row) => `<si><t>Person number ${row}, of the harbour</t></si>`);
  return officeArchive([
    { name: "xl/worksheets/sheet1.xml", text: `<sheetData>${rows.join("")}</sheetData>` },
    { name: "xl/sharedStrings.xml", text: `<sst>${words.join("")}</sst>` },
  ]);
}

const firstPageOfWorkbook: Benchmark = {
  what: "Read the first page of a workbook of 100,000 rows",
  against: "500 ms",
  aim: 1,
  async measure() {
    writeFileSync(join(home, "people.xlsx"), workbook());
    const store = new ChatStore(join(home, "data"), {
      onProblem: (error) => {
        throw error;
      },
    });
    const { previews } = new ChatFiles({
      root: join(home, "data"),
      store,
      projects: () => [],
      skills: () => [],
      forgetLoaded: () => {},
      workspaceRoot: (path) => path,
    });
    const chat = store.create({ cwd: home, scope: "folder" });
    const ours = await medianTime(5, async () => {
      const { kind } = await previews.readFilePreview(chat.id, "people.xlsx");
      if (kind !== "xlsx") throw new Error("The workbook could not be read.");
    });
    return { ours, theirs: 500 };
  },
};

export default [
  inPage("the first lines of a code file of 1 MB", "codeTime()", 100),
  inPage("a screen further in it", "scrollTime()", frame),
  inPage("change to another tab", "tabTime()", frame),
  firstPageOfWorkbook,
] satisfies Benchmark[];
