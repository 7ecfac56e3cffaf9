import { readShellCommands, type ShellWord } from "./shell-words.ts";

const longestCommand = 4000;
const mostSegments = 8;

const namesIn = (text: string): ReadonlySet<string> => new Set(text.split(" "));

/**
 * Whether a line of shell only looks at things, so that it may run where nothing may be changed. It
 * must pass twice: as plain text, where quotes hide nothing, and as the commands that a shell makes of
 * it.
 */
export function isSafeReadOnlyShellCommand(command: unknown): boolean {
  if (typeof command !== "string") return false;
  const line = command.trim();
  if (line === "" || line.length > longestCommand) return false;
  // To a shell, only plain spaces and tabs end a word: others would be part of a program's name.
  if (/[^\S \t]|[^\P{Cc}\t]|>|<<|\$\(|`/u.test(line)) return false;
  // To a shell, files of these names are connections to other computers, also where a variable makes the name.
  if (/\/dev\/(?:tcp|udp)\b|<\s*\S*[$~]/.test(line.replace(/["'\\]/g, ""))) return false;
  if (line.replace(/&&/g, "").includes("&")) return false;
  const segments = line.split(/&&|\|\||[;|]/);
  if (segments.length > mostSegments || !segments.every(isSafeText)) return false;
  return readShellCommands(line)?.every(isSafeCommand) ?? false;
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
const changeOfFolder = /^cd\s+[^;&|<>`$]+$/i;

/** One piece of the line, cut without regard to quotes. */
function isSafeText(piece: string): boolean {
  const text = piece.trim();
  if (text === "" || changeOfFolder.test(text)) return true;
  return !writingWords.test(text) && onlyReads(text.replace(/["'\\]/g, "").split(/\s+/));
}

const readingPrograms = namesIn("grep egrep fgrep ls pwd wc head tail cat stat uname which");

/** Programs that read, but for these options: with them they write files or start other programs. */
const writingOptions: ReadonlyMap<string, RegExp> = new Map([
  ["git", /^--(?:out(?!put-)|ext(?!ended))/],
  ["rg", /^--(?:pre|hostname-bin)(?:=|$)/],
  ["find", /^-(?:delete|exec|execdir|ok|okdir|fls|fprint\w*)\b/],
  ["file", /^(?:-\w*C|--co)/],
]);

/** Knows a program by its whole name: "file-rename" is not "file". */
function onlyReads([first = "", ...rest]: string[]): boolean {
  const program = first.toLowerCase();
  if (readingPrograms.has(program)) return true;
  const writing = writingOptions.get(program);
  if (!writing || rest.some((word) => writing.test(word))) return false;
  return program !== "git" || readingGitCommands.has(rest[0]?.toLowerCase() ?? "");
}

function isSafeCommand(words: ShellWord[]): boolean {
  const texts = words.map(({ text }) => text);
  const [program = "", command = ""] = texts.map((text) => text.toLowerCase());
  if (program === "" || program === "cd") return true;
  if (writingOptions.has(program) && words.some((word) => canWrite(program, word))) return false;
  if (program === "git" && command === "branch") return listsBranches(texts.slice(2));
  return onlyReads(texts);
}

/** "*.ts" can become no option of `find`, and one of `rg` only with a program of such a name. */
function canWrite(program: string, { text, mayBecomeOption }: ShellWord): boolean {
  return mayBecomeOption && !(/^(?:find|rg)$/.test(program) && /^\*\.\w[\w.]*$/.test(text));
}

const readingGitCommands = namesIn(
  "status diff log show rev-parse ls-files ls-tree cat-file blame shortlog describe branch " +
    "diff-files diff-index diff-tree show-branch show-ref",
);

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
