import { lstatSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { workspaceActionRisk } from "@zundra/protocol/action-risk";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { isPortablePath } from "@zundra/protocol/paths";
import { credentialPath } from "@zundra/protocol/secrets";
import { readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import { sha256 } from "@zundra/system/sha256";
import { isInside } from "../../files/inside.ts";
import { bringsGitPrograms } from "../../workbench/git/git-programs.ts";
import { isSafeReadOnlyShellCommand } from "../../workbench/permissions/read-only-commands.ts";
import { worktreeRoot } from "../../workbench/projects/branches.ts";
import { BridgeError } from "../context.ts";

const largestPackage = 2 * 1024 * 1024;

/** What a request would start, exactly. */
export interface TaskDeclaration {
  /** The real path of the folder that it runs in. */
  cwd: string;
  /** One of the project's own scripts. */
  script?: string;
  /** Ties a yes to this task, and to the project as it was then. */
  sha: string;
  /** Every command that runs, in its order. */
  commands: string[];
  program: string;
  args: string[];
}

const programs = new Set("git npm pnpm yarn bun npx tsc pytest uv cargo go".split(" "));
/** They lead out of the project. */
const refusedOptions = /^(?:--(?:global|system|user|prefix)|-g)$/;
/** Windows' command interpreter reads these in its own way, also between quotes. */
const windowsCharacters = /[&|<>^%!"\r\n]/;
const controlCharacter = /[^ -\uFFFF]/;

/** Fails where a task isn't one that a project has. */
export async function describeProjectTask(
  root: string,
  { params }: Pick<BridgeRequest, "params">,
): Promise<TaskDeclaration> {
  const cwd = folderIn(root, params.cwd);
  const { argv } = params;
  if (
    !Array.isArray(argv) ||
    argv.length === 0 ||
    !argv.every((word) => typeof word === "string")
  ) {
    throw new BridgeError("unavailable");
  }
  const words: readonly string[] = argv;
  const [program = "", verb, name] = words;
  if (program === "npm" && verb === "test" && words.length === 2) return scriptTask(cwd, "test");
  if (program === "npm" && verb === "run" && name !== undefined && words.length === 3) {
    return scriptTask(cwd, name);
  }
  const isRefused = words.some(
    (word) =>
      controlCharacter.test(word) ||
      refusedOptions.test(word) ||
      (process.platform === "win32" && windowsCharacters.test(word)),
  );
  if (!programs.has(program) || isRefused) throw new BridgeError("unavailable");
  const packageText = readPackage(cwd);
  const packageHash = packageText === undefined ? "" : sha256(packageText);
  return {
    cwd,
    sha: sha256(JSON.stringify([cwd, words, packageHash])),
    commands: [words.map(quote).join(" ")],
    program,
    args: words.slice(1),
  };
}

const quote = (word: string) => (/^[\w./:@=-]+$/.test(word) ? word : JSON.stringify(word));

function scriptTask(cwd: string, name: string): TaskDeclaration {
  if (!/^[A-Za-z0-9][\w.:-]{0,79}$/.test(name)) throw new BridgeError("unavailable");
  const text = readPackage(cwd);
  if (text === undefined) throw new BridgeError("failed");
  const { scripts } = JSON.parse(text.toString()) as { scripts?: Record<string, unknown> };
  const commandOf = (script: string) => {
    const command = scripts && Object.hasOwn(scripts, script) ? scripts[script] : undefined;
    return typeof command === "string" ? [command] : [];
  };
  if (commandOf(name).length === 0) throw new BridgeError("unavailable");
  return {
    cwd,
    script: name,
    sha: sha256(text),
    commands: [`pre${name}`, name, `post${name}`].flatMap(commandOf),
    program: "npm",
    args: ["run", name],
  };
}

function folderIn(root: string, wanted: unknown): string {
  if (wanted === undefined) return realpathSync(root);
  if (typeof wanted !== "string" || !isPortablePath(wanted)) throw new BridgeError("scope");
  const top = realpathSync(root);
  const folder = realpathSync(join(top, ...wanted.split("/")));
  if (folder !== top && !isInside(top, folder)) throw new BridgeError("scope");
  return folder;
}

/** Nothing where the folder has none. */
function readPackage(folder: string): Buffer | undefined {
  const path = join(folder, "package.json");
  if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
  try {
    return readCheckedFile(path, { maximumBytes: largestPackage }).bytes;
  } catch (error) {
    throw error instanceof UnsafeFileError ? new BridgeError("scope", { cause: error }) : error;
  }
}

/** Whether the task is one of the project's own scripts, or git that only looks at the project. */
export async function mayRunUnasked(root: string, task: TaskDeclaration): Promise<boolean> {
  const { script, program, args, cwd, commands } = task;
  const risks = commands.map((command) =>
    workspaceActionRisk({ plane: "local", tool: "bridge.exec.run", command }),
  );
  if (risks.some((risk) => risk !== "normal")) return false;
  if (script !== undefined) return true;
  const looks = program === "git" && isSafeReadOnlyShellCommand(commands.join(" "));
  if (!looks || !args.every(staysInProject)) return false;
  // A repository that begins further up has files of other folders.
  const top = await worktreeRoot(cwd).catch(() => undefined);
  const isWithin = top !== undefined && (top === realpathSync(root) || isInside(root, top));
  return isWithin && !(await bringsGitPrograms(cwd));
}

/** Git can also compare and list files of the whole computer. */
function staysInProject(word: string): boolean {
  const leadsOut = /(?:^|[=:])[/~\\]|(?:^|[=:/])\.\.(?:\/|$)|^[A-Za-z]:[\\/]/;
  const readsFiles = /^--(?:no-index|contents|.*from-file|exclude-.*)|^-[OSX]/;
  const parts = word.split(/[=:]/);
  return !leadsOut.test(word) && !readsFiles.test(word) && !parts.some(credentialPath);
}
