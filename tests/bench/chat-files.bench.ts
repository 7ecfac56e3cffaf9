import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { ChatFiles } from "../../main/workbench/files/chat-files.ts";
import { type Benchmark, middleOf, watchPauses } from "./benchmark.ts";

const megabyte = 1024 * 1024;
const home = realpathSync(mkdtempSync(join(tmpdir(), "chat-files-bench-")));
process.once("exit", () => rmSync(home, { recursive: true, force: true }));

/** 40,000 entries, in one folder or in many. */
function makeFolder(name: string, folders: number): string {
  const files = 40_000 / folders - 1;
  for (let folder = 0; folder < folders; folder += 1) {
    const path = join(home, name, `part-${folder}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < files; file += 1) writeFileSync(join(path, `module-${file}.ts`), "");
  }
  return join(home, name);
}

const project = join(home, "project");
mkdirSync(project);
writeFileSync(join(project, "film.mp4"), Buffer.alloc(40 * megabyte, 1));
writeFileSync(join(project, "log.txt"), "A line of the log.\n".repeat(800_000));
writeFileSync(join(project, "table.csv"), "1,2,3,4\n".repeat(1_000_000));
writeFileSync(join(project, "page.html"), "<p>A paragraph.</p>\n".repeat(50_000));

const store = new ChatStore(join(home, "data"), {
  onProblem: (error) => {
    throw error;
  },
});
const openFiles = () =>
  new ChatFiles({
    root: join(home, "data"),
    store,
    projects: () => [],
    skills: () => [],
    forgetLoaded: () => {},
    workspaceRoot: (path) => path,
  });
const chat = store.create({ cwd: project, scope: "folder" });
const { attachments, previews } = openFiles();

/** Somebody types "@module-77", letter by letter. Gives the times and the longest pause. */
async function mention(cwd: string) {
  const { references } = openFiles();
  const { signal } = new AbortController();
  const longestPause = watchPauses();
  const times: number[] = [];
  for (const query of ["m", "mo", "mod", "module-7", "module-77"]) {
    const start = performance.now();
    const { items } = await references.contextCandidates({ query, cwd }, signal);
    times.push(performance.now() - start);
    if (items.length === 0) throw new Error("Nothing was found.");
  }
  const [first = 0, ...further] = times;
  return { first, further: Math.max(...further), pause: longestPause() };
}

const mentionIn = (where: string, cwd: string): Benchmark[] =>
  (["first", "further", "pause"] as const).map((part) => {
    const what = { first: "first letter", further: "each further letter", pause: "longest pause" };
    const theirs = { first: 250, further: 50, pause: 16 }[part];
    return {
      what: `mention a file of 40,000 in ${where}: ${what[part]}`,
      against: `${theirs} ms`,
      aim: 1,
      measure: async () => ({
        ours: await middleOf(async () => (await mention(cwd))[part]),
        theirs,
      }),
    };
  });

const pause = (what: string, work: () => Promise<unknown>): Benchmark => ({
  what: `${what}: longest pause`,
  against: "one frame, 16 ms",
  aim: 1,
  measure: async () => ({
    ours: await middleOf(async () => {
      const longestPause = watchPauses();
      await work();
      return longestPause();
    }),
    theirs: 16,
  }),
});

const preview = (what: string, path: string) =>
  pause(`preview ${what}`, () => previews.readFilePreview(chat.id, path));

const flat = makeFolder("flat", 1);
chat.additionalDirectories = [flat];

export default [
  ...mentionIn("one folder", flat),
  ...mentionIn("200 folders", makeFolder("deep", 200)),
  pause("attach a film of 40 MB", () => attachments.attach(chat.id, [join(project, "film.mp4")])),
  preview("a film of 40 MB", "film.mp4"),
  preview("a text of 15 MB", "log.txt"),
  preview("a table of a million rows", "table.csv"),
  preview("a page of 1 MB", "page.html"),
  preview("a folder of 40,000 files", join(flat, "part-0")),
] satisfies Benchmark[];
