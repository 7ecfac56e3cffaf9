import type { IconName } from "../icons/icon-drawings.ts";
import { rememberedByText } from "./remembered.ts";
import { separateWords, splitToolName } from "./tool-call.ts";

/** What a tool does, for an icon, a title and the card that shows its result. */
export type ToolKind = keyof typeof toolKindIcons;

export const toolKindIcons = {
  search: "globe",
  chart: "chart",
  dashboard: "chart",
  viewImage: "eye",
  image: "image",
  video: "film",
  audio: "audio",
  slides: "slides",
  discover: "grid",
  resource: "layers",
  link: "link",
  skill: "package",
  delegate: "bot",
  notebook: "code",
  plan: "listCheck",
  status: "listCheck",
  question: "message",
  schedule: "clock",
  database: "layers",
  git: "branch",
  debug: "gauge",
  command: "terminal",
  write: "fileDiff",
  read: "file",
  browse: "folder",
  find: "search",
  tool: "plug",
} as const satisfies Record<string, IconName>;

interface KindRule {
  kind: ToolKind;
  /** Names of built-in tools. */
  tools?: string;
  /** Words that tell the kind of anybody's tool. */
  words?: string;
  /** Texts that tell it wherever they stand. */
  anywhere?: string;
  /** Words that tell it only when they are the whole name. */
  alone?: string;
}

/** Tools of ours whose names are made of words that would mislead. Here each gap is a character. */
const ownTools: readonly KindRule[] = [
  { kind: "link", words: "browser open, browser snapshot, browser act, browser upload" },
  { kind: "question", words: "browser handover" },
  { kind: "status", words: "workspace overview" },
  { kind: "find", words: "search workspace history" },
  { kind: "delegate", words: "inspect or act on project" },
  { kind: "schedule", words: "queue device wake task" },
  { kind: "database", words: "remember playbook" },
];

/** The first rule that fits decides: "task_output" delegates, though it asks for a status. */
const anyTools: readonly KindRule[] = [
  { kind: "search", tools: "web search, search web, google search, search places" },
  { kind: "chart", tools: "render chart, create chart, plot chart", words: "data viz" },
  { kind: "dashboard", tools: "render dashboard, create dashboard" },
  { kind: "viewImage", tools: "view image, inspect image, read image" },
  {
    kind: "image",
    tools: "generate image, image gen, edit image, create image, search images",
  },
  { kind: "video", tools: "generate video, edit video, video gen, search video" },
  {
    kind: "audio",
    tools:
      "generate audio, generate speech, text to speech, tts, transcribe audio, search audio, generate podcast",
  },
  { kind: "slides", tools: "generate slides, create slides", words: "presentation" },
  { kind: "discover", tools: "tool search, list tools, search marketplace, call mcp tool" },
  {
    kind: "resource",
    tools: "list mcp resources, read mcp resource, list resources, read resource",
  },
  {
    kind: "link",
    tools: "url context, read url, fetch url, web fetch, open url, read web page, google workspace",
    words: "navigate page, get doc, search docs",
  },
  { kind: "skill", tools: "skill, skills", anywhere: "skill" },
  { kind: "schedule", tools: "schedule task, manage schedule, schedule, cron, timer" },
  {
    kind: "delegate",
    tools:
      "subagent, spawn agent, invoke subagent, define subagent, manage subagents, send message, wait agent, close agent, agent, task",
  },
  {
    kind: "notebook",
    tools: "notebook",
    words:
      "read cell, insert cell, replace cell, delete cell, list cells, get cell outputs, search cells",
  },
  {
    kind: "plan",
    tools: "update plan, todo write, todo read, write todos, exit plan mode, enter plan mode",
  },
  { kind: "question", tools: "ask question, ask user, request user input" },
  { kind: "database", words: "sql, query db, bigquery, firestore, database, postgres, sqlite" },
  { kind: "git", words: "git, branch, commit, pull request" },
  { kind: "debug", words: "debug, diagnostics, lsp, devtools, runtime error" },
  { kind: "command", tools: "run command, exec command, write stdin, bash, shell, terminal" },
  {
    kind: "write",
    tools: "edit file, write file, create file, apply patch, replace file, multi edit",
    alone: "edit, write, create",
  },
  { kind: "read", tools: "view file, read file, view code item", alone: "read" },
  { kind: "browse", tools: "list dir, list directory, list files, ls" },
  {
    kind: "find",
    tools: "find file, grep, search dir, find by name, ripgrep, code search, glob",
  },
  {
    kind: "status",
    tools: "status, manage task, command status, task output",
    words: "get state",
  },
];

const alternatives = (words: string, gap: string) =>
  words.replaceAll(", ", "|").replaceAll(" ", gap);

function patternOf({ tools, words, anywhere, alone }: KindRule, gap: string): RegExp {
  const tokens = [tools, words].filter((list) => list !== undefined).join(", ");
  const patterns = [`(?:^|[._/: -])(?:${alternatives(tokens, gap)})(?=$|[._/: -])`];
  if (anywhere) patterns.push(anywhere);
  if (alone) patterns.push(`^(?:${alternatives(alone, gap)})$`);
  return new RegExp(patterns.join("|"), "i");
}

const rules = [
  ...ownTools.map((rule) => ({ kind: rule.kind, pattern: patternOf(rule, "[._-]") })),
  ...anyTools.map((rule) => ({ kind: rule.kind, pattern: patternOf(rule, "[._-]?") })),
];

const builtInNames = anyTools.flatMap(({ tools }) => tools ?? []).concat("edit, write, read");
const builtInName = new RegExp(`^(?:${alternatives(builtInNames.join(", "), "[._-]?")})$`, "i");

/** Whether agents bring a tool of this bare name with them. */
export function isBuiltInToolName(name: string): boolean {
  return builtInName.test(name);
}

export const toolKindOf = rememberedByText((name): ToolKind => {
  const { tool } = splitToolName(name);
  const spellings = [tool, name, separateWords(tool)];
  const rule = rules.find(({ pattern }) => spellings.some((spelling) => pattern.test(spelling)));
  return rule?.kind ?? "tool";
});
