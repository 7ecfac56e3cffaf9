import { insertion, readShellText, type ShellCommand } from "./shell-text.ts";

export interface WorkspaceAction {
  /** It happens on this computer. */
  plane: "local";
  /** The tool that would run the command. */
  tool: string;
  command?: string | undefined;
}

/** "approval": the user is asked each time, whatever the agent may do otherwise. */
export type ActionRisk = "approval" | "normal";

/**
 * How much can go wrong with a command: it can't be undone, reaches other computers or all of this one, or
 * nobody can tell what it does.
 */
export function workspaceActionRisk({ command = "" }: WorkspaceAction): ActionRisk {
  return isRisky(command, 0) ? "approval" : "normal";
}

const deepest = 5;
/** Characters. Longer ones would hold up the program. */
const longest = 200_000;

function isRisky(text: string, depth: number): boolean {
  const commands = depth > deepest || text.length > longest ? undefined : readShellText(text);
  if (!commands) return true;
  const calls = commands.flatMap(callsOf);
  const downloads = calls.some(([program = ""]) => downloaders.has(program));
  return calls.some((call) => {
    const inner = textToRun(call);
    if (inner !== undefined && isRisky(inner.replaceAll(insertion, ""), depth + 1)) return true;
    return isRiskyCall(call) || (downloads && runsWhatComes(call, inner));
  });
}

const namesIn = (text: string): ReadonlySet<string> => new Set(text.split(" "));

const shells = namesIn("sh bash zsh dash ksh fish pwsh powershell cmd");
const interpreters = namesIn("python python3 node deno bun ruby perl php");
const downloaders = namesIn("curl wget aria2c invoke-webrequest invoke-restmethod iwr irm");
const textRunners = namesIn("eval source . iex invoke-expression");

/** They start what is named behind them. */
const starters = namesIn(
  "env command exec builtin nohup time timeout nice ionice stdbuf xargs parallel setsid watch find fd busybox start",
);
const keywords = namesIn("if then elif else while until do ! { } coproc");

const plainName = (word: string) =>
  word
    .replace(/^.*[/\\]/, "")
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat)$/, "");

/** Stands for a program that only the shell can name. */
const unknownProgram = "$";
/** So many programs in the arguments of one are looked at. */
const mostStarted = 20;

/** The call itself, its program in plain spelling, and whatever it may start in turn. */
function callsOf({ words, input }: ShellCommand): string[][] {
  const first = words.findIndex((word) => !keywords.has(word) && !/^\w+\+?=/.test(word));
  if (first < 0) return [];
  const [program = "", ...args] = words.slice(first);
  const name = plainName(program);
  const call = [name, ...args];
  if (input !== undefined && shells.has(name)) return [["eval", input], call];
  if (!starters.has(name)) return [call];
  const started = [...args.keys()].filter((index) => isKnown(plainName(args[index] ?? "")));
  if (started.length > mostStarted) return [[unknownProgram]];
  return [
    call,
    ...started.map((index) => [plainName(args[index] ?? ""), ...args.slice(index + 1)]),
  ];
}

/** A text that the call gives to a shell. */
function textToRun([program = "", ...args]: string[]): string | undefined {
  if (textRunners.has(program)) return args.join(" ");
  if (!shells.has(program)) return undefined;
  const option = args.findIndex((word) => /^(?:-\w*c|-command|\/c)$/i.test(word));
  return option < 0
    ? undefined
    : args.slice(option + 1, program === "cmd" ? undefined : option + 2).join(" ");
}

/** Whether the call runs what another one of the same line has downloaded. */
function runsWhatComes([program = "", ...args]: string[], inner: string | undefined): boolean {
  if (inner !== undefined) return inner.includes(insertion);
  if (shells.has(program)) return true;
  return interpreters.has(program) && args.every((word) => word === "-" || word === insertion);
}

const alwaysRisky = namesIn(
  "sudo doas su pkexec runas gsudo " +
    "dd fdisk sfdisk sgdisk parted diskutil diskpart wipefs format mount umount shred " +
    "chmod chown chgrp chattr setfacl icacls cacls takeown " +
    "ssh scp sftp mosh telnet ftp",
);

/** A command of a program, as it begins, or an option that can stand anywhere. */
const riskyArguments: ReadonlyMap<string, RegExp> = new Map(
  Object.entries({
    rm: / -\w*[rRf]| --(?:r|f)/,
    del: / \/[sfq]\b/i,
    erase: / \/[sfq]\b/i,
    rd: / \/s\b/i,
    rmdir: / \/s\b/i,
    "remove-item": / -(?:r|fo)/i,
    ri: / -(?:r|fo)/i,
    find: / -delete\b/,
    rsync: /\w:(?![\\])| --del/,
    git: /^(?: -\S+| [^\s=-][^\s=]*=\S*)* (?:push|clean|send-email|-C)\b| --(?:git-dir|work-tree)\b/,
    hg: / push\b/,
    jj: / push\b/,
    gh: / release (?:create|upload|delete)\b| repo (?:delete|create)\b/,
    docker: / push\b/,
    podman: / push\b/,
    npm: / (?:publish|unpublish|-g|--global|--location[= ]global|-C)\b/,
    pnpm: / (?:publish|-g|--global|-C|--dir)\b/,
    yarn: / (?:publish|npm publish|global|--cwd)\b/,
    bun: / (?:publish|-g|--global|--cwd)\b/,
    cargo: / (?:publish|install)\b/,
    go: / install\b/,
    gem: / (?:push|install)\b/,
    pipx: / install\b/,
    pip: / --(?:user|break-system-packages)\b/,
    pip3: / --(?:user|break-system-packages)\b/,
    twine: / upload\b/,
    poetry: / publish\b/,
    uv: / (?:publish|tool install)\b/,
  }),
);

const systemInstallers = namesIn(
  "apt apt-get aptitude dnf yum zypper pacman apk snap flatpak brew port choco winget scoop",
);
const installs = / (?:install|add|remove|uninstall|purge|upgrade|-[SRU]\w*)\b/;

/** Whether there is anything to say against the program. */
const isKnown = (program: string) =>
  [shells, interpreters, downloaders, textRunners, alwaysRisky, systemInstallers].some((names) =>
    names.has(program),
  ) ||
  riskyArguments.has(program) ||
  program.startsWith("mkfs") ||
  program.includes(unknownProgram);

function isRiskyCall([program = "", ...args]: string[]): boolean {
  if (program.includes(unknownProgram) || alwaysRisky.has(program) || program.startsWith("mkfs"))
    return true;
  const line = args.map((word) => ` ${word}`).join("");
  if (systemInstallers.has(program) && installs.test(line)) return true;
  return / --prefix\b/.test(line) || (riskyArguments.get(program)?.test(line) ?? false);
}
