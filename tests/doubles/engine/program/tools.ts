import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, isAbsolute, join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { endTree } from "./process-group.ts";

export type Arguments = Record<string, unknown>;

export interface ToolResult {
  /** What the model reads, and the program in `rawOutput`. */
  output: unknown;
  /** Blocks for the program to show. */
  content?: Record<string, unknown>[];
}

export interface ToolContext {
  cwd: string;
  signal: AbortSignal;
  /** Where the conversation keeps what it has made. */
  results: string;
  /** Hears what a command prints while it runs. */
  onOutput?: (chunk: Buffer) => void;
}

export interface Tool {
  kind: "read" | "search" | "edit" | "delete" | "move" | "execute" | "fetch" | "think" | "other";
  description: string;
  /** Its parameters; those with a question mark may be missing. */
  parameters: string[];
  /** Takes the place of `parameters` where a tool server describes them itself. */
  schema?: object;
  /** The file or folder that it touches. */
  path?: string;
  /** The rule that governs it, and what that rule looks at. */
  rule?: [action: string, parameter: string];
  run: (args: Arguments, context: ToolContext) => ToolResult | Promise<ToolResult>;
}

/** One pixel. */
const smallPicture = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==",
  "base64",
);

const text = (value: unknown) => (typeof value === "string" ? value : "");

function readTool(): Tool {
  return {
    kind: "read",
    description: "Reads a file.",
    parameters: ["AbsolutePath", "StartLine?", "EndLine?", "ByteOffset?"],
    path: "AbsolutePath",
    rule: ["read_file", "AbsolutePath"],
    run: (args, { cwd }) => {
      const bytes = readFileSync(resolve(cwd, text(args.AbsolutePath)));
      const lines = bytes
        .subarray(Number(args.ByteOffset ?? 0))
        .toString()
        .split("\n");
      const [from, to] = [Number(args.StartLine ?? 1), Number(args.EndLine ?? lines.length)];
      return { output: lines.slice(from - 1, to).join("\n") };
    },
  };
}

/** Writes the file, and shows what changed. */
function change(file: string, newText: string): ToolResult {
  const oldText = existsSync(file) ? readFileSync(file, "utf8") : null;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, newText);
  return { output: "Done.", content: [{ type: "diff", path: file, oldText, newText }] };
}

function writeTool(): Tool {
  return {
    kind: "edit",
    description: "Writes a whole file.",
    parameters: ["TargetFile", "CodeContent"],
    path: "TargetFile",
    rule: ["write_file", "TargetFile"],
    run: (args, { cwd }) => change(resolve(cwd, text(args.TargetFile)), text(args.CodeContent)),
  };
}

function editTool(): Tool {
  return {
    kind: "edit",
    description: "Replaces a text in a file.",
    parameters: ["TargetFile", "TargetContent", "ReplacementContent"],
    path: "TargetFile",
    rule: ["write_file", "TargetFile"],
    run: (args, { cwd }) => {
      const file = resolve(cwd, text(args.TargetFile));
      const before = readFileSync(file, "utf8");
      if (!before.includes(text(args.TargetContent)))
        throw new Error("The text is not in the file.");
      const replaced = before.replace(text(args.TargetContent), () =>
        text(args.ReplacementContent),
      );
      return change(file, replaced);
    },
  };
}

/** Runs in a shell, in the engine's own process group. */
export function runCommand(
  args: Arguments,
  { cwd, signal, onOutput }: ToolContext,
): Promise<ToolResult> {
  return new Promise((resolve, reject) => {
    const folder = text(args.Cwd) || cwd;
    const child = spawn("/bin/sh", ["-c", text(args.CommandLine)], {
      cwd: isAbsolute(folder) ? folder : join(cwd, folder),
      stdio: ["ignore", "pipe", "pipe"],
    });
    const end = () => endTree(child.pid);
    signal.addEventListener("abort", end);
    const output: Buffer[] = [];
    for (const stream of [child.stdout, child.stderr]) {
      stream.on("data", (chunk: Buffer) => {
        output.push(chunk);
        onOutput?.(chunk);
      });
    }
    child.on("error", reject);
    child.on("close", (code) => {
      signal.removeEventListener("abort", end);
      resolve({ output: { output: Buffer.concat(output).toString(), exitCode: code ?? 137 } });
    });
  });
}

function found(folder: string, query: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file, "utf8").includes(query));
}

const quiet = (description: string, parameters: string[], kind: Tool["kind"] = "other"): Tool => ({
  kind,
  description,
  parameters,
  run: () => ({ output: "Done." }),
});

/** The engine's own tools. Those about questions and helpers are carried out by the conversation. */
export const nativeTools: Record<string, Tool> = {
  read_file: readTool(),
  view_file: readTool(),
  list_dir: {
    kind: "read",
    description: "Lists a folder.",
    parameters: ["DirectoryPath"],
    path: "DirectoryPath",
    rule: ["read_file", "DirectoryPath"],
    run: (args, { cwd }) => ({
      output: readdirSync(resolve(cwd, text(args.DirectoryPath))).join("\n"),
    }),
  },
  grep_search: {
    kind: "search",
    description: "Finds files that hold a text.",
    parameters: ["SearchPath", "Query"],
    path: "SearchPath",
    rule: ["read_file", "SearchPath"],
    run: (args, { cwd }) => ({
      output: found(resolve(cwd, text(args.SearchPath)), text(args.Query)).join("\n"),
    }),
  },
  write_file: writeTool(),
  write_to_file: writeTool(),
  edit_file: editTool(),
  replace_file_content: editTool(),
  delete_file: {
    kind: "delete",
    description: "Deletes a file.",
    parameters: ["TargetFile"],
    path: "TargetFile",
    rule: ["write_file", "TargetFile"],
    run: (args, { cwd }) => {
      const file = resolve(cwd, text(args.TargetFile));
      const oldText = readFileSync(file, "utf8");
      rmSync(file);
      return { output: "Done.", content: [{ type: "diff", path: file, oldText, newText: "" }] };
    },
  },
  run_command: {
    kind: "execute",
    description: "Runs a command in a shell. In the background it tells its result later.",
    parameters: ["CommandLine", "Cwd?", "Background?"],
    rule: ["command", "CommandLine"],
    run: runCommand,
  },
  search_web: {
    kind: "search",
    description: "Searches the web.",
    parameters: ["query"],
    run: (args) => ({
      output: {
        query: args.query,
        summary: `What the web says about ${text(args.query)}.`,
        webDocuments: [{ url: "https://example.com/", title: "An example" }],
      },
    }),
  },
  read_url_content: {
    kind: "fetch",
    description: "Reads a page.",
    parameters: ["Url"],
    rule: ["read_url", "Url"],
    run: (args) => ({ output: `The page at ${text(args.Url)}.` }),
  },
  view_content_chunk: quiet("Reads on in a long page.", ["document_id", "position"], "fetch"),
  ask_question: quiet("Asks the user.", ["questions"]),
  generate_image: {
    kind: "other",
    description: "Draws a picture.",
    parameters: ["Prompt", "AspectRatio?", "ImageSize?", "ImagePaths?"],
    run(args, { results }) {
      const missing = ((args.ImagePaths ?? []) as string[]).find((path) => !existsSync(path));
      if (missing) throw new Error(`There is no picture ${missing}.`);
      mkdirSync(results, { recursive: true, mode: 0o700 });
      writeFileSync(join(results, `picture-${randomUUID()}.png`), smallPicture);
      return { output: "Done." };
    },
  },
  edit_image: quiet("Changes a picture.", ["Prompt", "ImagePaths"]),
  schedule: quiet("Does something later.", ["Prompt", "CronExpression?", "IsDaemon?"]),
  enter_plan_mode: quiet("Begins to plan.", []),
  exit_plan_mode: quiet("Ends planning.", []),
  think: quiet("Thinks.", ["thought"], "think"),
  wait: {
    ...quiet("Waits some seconds.", ["seconds"]),
    run: async ({ seconds }, { signal }) => {
      await sleep(1000 * Number(seconds ?? 0), undefined, { signal });
      return { output: "Done." };
    },
  },
  finish: quiet("Ends the work with a result.", ["result"]),
  invoke_subagent: quiet("Gives work to a helper.", ["TypeName", "Role", "Prompt", "Background?"]),
  define_subagent: quiet("Describes a kind of helper.", ["TypeName", "Prompt"]),
  manage_subagents: quiet("Lists or ends helpers.", ["Action"]),
  send_message: quiet("Writes to a helper.", ["Recipient", "Message"]),
  run_workflow: quiet("Runs a workflow.", ["script"], "execute"),
  swarm: quiet("Starts many helpers.", ["tasks"]),
  read_board: quiet("Reads the helpers' board.", []),
  post_message: quiet("Writes on the helpers' board.", ["message"]),
  swarm_wait: quiet("Waits for all helpers.", []),
};

/** A tool as the model is told of it. */
export function declaration(name: string, { description, parameters, schema }: Tool): object {
  if (schema) return { name, description, parametersJsonSchema: schema };
  const names = parameters.map((parameter) => parameter.replace("?", ""));
  return {
    name,
    description,
    parametersJsonSchema: {
      type: "object",
      properties: Object.fromEntries(names.map((parameter) => [parameter, {}])),
      required: parameters.filter((parameter) => !parameter.endsWith("?")),
    },
  };
}
