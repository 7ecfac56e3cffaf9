import { readShellCommands, type ShellWord } from "./shell-words.ts";

const longestCommand = 4000;
const mostSegments = 8;

const namesIn = (text: string): ReadonlySet<string> => new Set(text.split(" "));

/**
 * Whether a line of shell only looks at things, so that it may run where nothing may be changed. It
 * must pass twice: as plain text, where quotes hide nothing, and as the commands that a shell makes of
 * it. To ask about a list of arguments, join it with quotes where they are needed.
 */
export function isSafeReadOnlyShellCommand(command: unknown): boolean {
  if (typeof command !== "string") return false;
  const line = command.trim();
  if (line === "" || line.length > longestCommand) return false;
  if (/[^\P{Cc}\t]|>|<<|\$\(|`/u.test(line) || /&/.test(line.replace(/&&/g, ""))) return false;
  const segments = line.split(/&&|\|\||[;|]/);
  if (segments.length > mostSegments || !segments.every(isSafeText)) return false;
  return readShellCommands(line)?.every(isSafeProgram) ?? false;
}

const writingWords = new RegExp(
  [
    String.raw`\b(?:sudo|rm|mv|cp|mkdir|rmdir|touch|chmod|chown|tee|truncate|dd|patch)\b`,
    String.raw`\bsed\s+-i`,
    String.raw`\bperl\s+-[a-z]*i`,
    String.raw`\bnpm\s+(?:i|install|ci|publish|exec|run)\b`,
    String.raw`\bpnpm\s+(?:i|add|remove|run|exec)\b`,
    String.raw`\byarn\s+(?:add|remove|install)\b`,
    String.raw`\b(?:node|python3?|ruby|perl|sh|bash|zsh)\s+-[ec]\b`,
  ].join("|"),
  "i",
);
const writingFind = /^find\b.*\s-(?:delete|exec|execdir|ok|okdir|fls|fprint|fprintf)(?!\S)/is;
const readingCommand =
  /^(?:git|rg|grep|egrep|fgrep|ls|pwd|wc|head|tail|cat|stat|file|uname|which|find)\b/i;
const changeOfFolder = /^cd\s+[^;&|<>`$]+$/i;

/** One piece of the line, cut without regard to quotes. */
function isSafeText(piece: string): boolean {
  const text = piece.trim();
  if (text === "" || changeOfFolder.test(text)) return true;
  return !writingWords.test(text) && !writingFind.test(text) && readingCommand.test(text);
}

const readingPrograms = namesIn("cd grep egrep fgrep ls pwd wc head tail cat stat uname which");

/** Programs that read, but for these options: with them they write files or start other programs. */
const writingOptions: Readonly<Record<string, RegExp>> = {
  git: /^--(?:out|ext)/,
  rg: /^--(?:pre|hostname-bin)/,
  find: /^-(?:delete|exec|execdir|ok|okdir|fls|fprint.*)$/,
  file: /^(?:-\w*C|--co)/,
};

/** One command, known by the whole name of its program: "file-rename" is not "file". */
function isSafeProgram([first, ...rest]: ShellWord[]): boolean {
  if (first === undefined) return true;
  const program = first.text.toLowerCase();
  if (readingPrograms.has(program)) return true;
  const writing = writingOptions[program];
  if (!writing || rest.some(({ text }) => writing.test(text))) return false;
  // No option of `find` has a dot: "*.ts" can't become one.
  const isName = ({ text }: ShellWord) => program === "find" && /^\*\.\w[\w.]*$/.test(text);
  if (rest.some((word) => word.mayBecomeOption && !isName(word))) return false;
  return program !== "git" || isSafeGitCommand(rest);
}

const readingGitCommands = namesIn(
  "status diff log show rev-parse ls-files ls-tree cat-file blame shortlog describe " +
    "diff-files diff-index diff-tree show-branch show-ref",
);

function isSafeGitCommand([command, ...rest]: ShellWord[]): boolean {
  const name = command?.text.toLowerCase() ?? "";
  if (name === "branch") return listsBranches(rest.map(({ text }) => text));
  return readingGitCommands.has(name);
}

const listOption =
  /^(?:-[arv]+|--(?:list|show-current|(?:no-)?(?:contains|merged)(?:=.*)?|(?:sort|format|points-at)=.*))$/i;
const searchOption = /^--(?:list|(?:no-)?(?:contains|merged))/i;

/** Names are looked for behind some options; behind the others, git makes a branch of that name. */
function listsBranches(words: string[]): boolean {
  const [first = ""] = words;
  if (!/^(?:-[arv]+|--list|--show-current)$/i.test(first)) return false;
  const searches = words.some((word) => searchOption.test(word));
  return words.every((word) => listOption.test(word) || (searches && !word.startsWith("-")));
}
