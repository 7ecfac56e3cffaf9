import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { ShareSettings } from "@zundra/protocol/records/shares";
import { beforeAll, expect, test } from "vitest";
import {
  localShareChoices,
  prepareLocalSharePayload,
  type SharePayload,
} from "../../main/workbench/chats/sharing/share-payload.ts";
import { type AgentWorkbench, claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import type { ModelStep } from "../doubles/model-script.ts";
import { realClaude } from "../real-claude.ts";
import { realCodex } from "../real-codex.ts";

/** Where the packages are put for somebody to look through, beside what was ticked for each. */
const shelf = process.env.ZUNDRA_SHARE_PACKAGES ?? join(tmpdir(), "zundra-share-packages");
const key = "AIzaSyD-1234567890abcdefghijklmnopqrs";
/** Stands in every text that nobody ticks. */
const untold = "UNTOLD";

interface Tools {
  read: (path: string) => ModelStep;
  write: (path: string, content: string) => ModelStep;
}

interface Story {
  name: string;
  /** Files that are there before. */
  files?: Record<string, string>;
  attach?: string[];
  turns: [question: string, steps: (tools: Tools, folder: string) => ModelStep[]][];
  /** How many of the turns, from the first on. */
  shared?: number;
  /** The names of the files that are ticked. */
  ticked?: string[];
  settings?: Partial<ShareSettings>;
}

const diary = { "diary.md": `${untold}: I was at the doctor's.\n` };

const stories: Story[] = [
  {
    name: "1 an agent has read a diary",
    files: diary,
    turns: [["Was I busy?", ({ read }, at) => [read(join(at, "diary.md")), { text: "A little." }]]],
  },
  {
    name: "2 one of two new files is ticked",
    turns: [
      [
        "Write a report and notes",
        ({ write }, at) => [
          write(join(at, "report.md"), `All went well, says ${at}/report.md\n`),
          write(join(at, "notes.md"), `${untold} notes\n`),
          { text: `See [the report](${at}/report.md) and [the notes](${at}/notes.md).` },
        ],
      ],
    ],
    ticked: ["report.md"],
  },
  {
    name: "3 attachments stay here, though the answer names them",
    files: { "brief.txt": "Be brief", "taxes.csv": `${untold},1` },
    attach: ["brief.txt", "taxes.csv"],
    turns: [
      ["What shall I do?", () => [{ text: "Read brief.txt, it lies in ~/letters/brief.txt" }]],
    ],
    ticked: ["brief.txt"],
  },
  {
    name: "4 a later turn stays here",
    turns: [
      ["Where is the harbour?", () => [{ text: "In the east." }]],
      [`${untold} question`, () => [{ text: `${untold} answer` }]],
    ],
    shared: 1,
  },
  {
    name: "5 secrets are covered in texts and files",
    files: { ".env": `KEY=${key}\n` },
    turns: [
      [
        `Use ${key}`,
        ({ read, write }, at) => [
          read(join(at, ".env")),
          write(join(at, "setup.md"), `Set the key to ${key} in ${at}/.env\n`),
          { text: `The key ${key} stands in ${at}/.env, password: harbour-1843` },
        ],
      ],
    ],
    ticked: ["setup.md"],
    settings: { redact: true },
  },
  {
    name: "6 a page by itself, with its own files",
    turns: [
      [
        `${untold} page`,
        ({ write }, at) => [
          write(join(at, "data.js"), 'document.body.append("38 ms");\n'),
          write(join(at, "page.html"), '<p>Hello</p><script src="data.js"></script>\n'),
          { text: "Done." },
        ],
      ],
    ],
    ticked: ["page.html"],
    settings: { kind: "a" },
  },
  {
    name: "7 folders with blanks and letters of many scripts",
    turns: [
      [
        "Schreib einen Überblick",
        ({ write }, at) => [
          write(join(at, "Privat Anwalt/Überblick 二月.md"), "Gut\n"),
          { text: `Er liegt in ${at}/Privat Anwalt/Überblick 二月.md, нет?` },
        ],
      ],
    ],
    ticked: ["Überblick 二月.md"],
  },
  {
    name: "8 drawings in an answer",
    turns: [
      ["Draw", () => [{ text: "So:\n```svg\n<svg></svg>\n```\nOr:\n```html\n<b>x</b>\n```" }]],
    ],
    ticked: ["Artifact 1.svg"],
  },
  {
    name: "9 a file of the user's own was changed",
    files: diary,
    turns: [
      [
        "Add a line to my diary",
        ({ read, write }, at) => [
          read(join(at, "diary.md")),
          write(join(at, "diary-2.md"), `${untold} line\n`),
          { thought: `${untold} thought`, text: "Done." },
        ],
      ],
    ],
  },
  {
    name: "10 everything as it is offered",
    turns: [
      [
        "Write a list",
        ({ write }, at) => [write(join(at, "list.md"), "- Bread\n"), { text: "Bread." }],
      ],
    ],
    ticked: ["list.md"],
  },
];

const codexTools: Tools = {
  read: (path) => ({ calls: [{ name: "exec_command", args: { cmd: `cat '${path}'` } }] }),
  write: (path, content) => {
    const lines = content.trimEnd().split("\n");
    const input = `*** Begin Patch\n*** Add File: ${path}\n+${lines.join("\n+")}\n*** End Patch`;
    return { calls: [{ name: "apply_patch", args: { input } }] };
  },
};
const claudeTools: Tools = {
  read: (path) => ({ calls: [{ name: "Read", args: { file_path: path } }] }),
  write: (path, content) => ({ calls: [{ name: "Write", args: { file_path: path, content } }] }),
};

beforeAll(async () => {
  await Promise.all([realCodex(), realClaude()]);
}, 180_000);

async function live(agent: AgentWorkbench, tools: Tools, story: Story): Promise<string> {
  const { workbench, gemini, folder } = agent;
  const cwd = join(folder, story.name.replace(/ .*/, ""));
  mkdirSync(cwd);
  for (const [name, text] of Object.entries(story.files ?? {}))
    writeFileSync(join(cwd, name), text);
  const { id } = agent.chat({ cwd, permission: "full" });
  const files = (story.attach ?? []).map((name) => join(cwd, name));
  const attachments = await workbench.files.attachments.attach(id, files);
  for (const [text, steps] of story.turns) {
    gemini.script(text, steps(tools, cwd));
    const ended = agent.ending(id);
    await workbench.turns.send(id, { text, attachments });
    expect(await ended).toMatchObject({ status: "completed" });
  }
  return id;
}

async function share({ workbench }: AgentWorkbench, chatId: string, story: Story) {
  const { shared = story.turns.length, ticked = [], settings } = story;
  const chat = await workbench.store.open(chatId);
  const surroundings = {
    home: homedir(),
    isAvailable: workbench.files.attachments.isAvailable.bind(undefined, chatId),
    resolveFile: workbench.files.scope.tryFile.bind(undefined, chatId),
  };
  const { turns, assets } = await localShareChoices(chat, surroundings);
  const chosen = assets.filter(({ name }) => ticked.includes(name));
  expect(chosen.map(({ name }) => name)).toEqual(ticked);
  return prepareLocalSharePayload(
    chat,
    {
      kind: "c",
      turnIds: turns.slice(0, shared).map(({ id }) => id),
      assetIds: chosen.map(({ id }) => id),
      ...settings,
    },
    surroundings,
  );
}

const textOf = (base64: string) => Buffer.from(base64, "base64").toString();

/** Everything in a package that somebody can read. */
function readable({ assets, ...payload }: SharePayload) {
  return {
    ...payload,
    assets: assets.map(({ contentBase64, frameContentBase64, ...asset }) => ({
      ...asset,
      content: textOf(contentBase64),
      ...(frameContentBase64 && { frame: textOf(frameContentBase64) }),
    })),
  };
}

test.each([
  ["Codex", codexWorkbench, codexTools],
  ["Claude Code", claudeWorkbench, claudeTools],
] as const)("what %s has done is shared as far as it was ticked", async (name, open, tools) => {
  const agent = await open();
  const folder = join(shelf, name);
  mkdirSync(folder, { recursive: true });
  for (const story of stories) {
    const payload = readable(await share(agent, await live(agent, tools, story), story));
    const written = JSON.stringify(payload, null, 2);
    const { shared = story.turns.length, ticked = [], settings = {} } = story;
    const choice = { shared: `${shared} of ${story.turns.length} turns`, ticked, ...settings };
    const file = join(folder, `${story.name}.json`);
    writeFileSync(file, `${JSON.stringify(choice)}\n${written}\n`);
    for (const secret of [untold, key, agent.folder, agent.root, homedir() + "/", "Privat"]) {
      expect(readFileSync(file, "utf8"), `${story.name}: ${secret}`).not.toContain(secret);
    }
  }
});
