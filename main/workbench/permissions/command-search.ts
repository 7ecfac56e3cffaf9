/** A program by its place, by its name in zsh ("=rm"), and by its whole name on Windows. */
const otherNames = /^(?:.*\/s?bin\/|=)?([^/]+?)(?:\.exe)?$/;

function plainWord(word: string): string {
  if (word.startsWith("-")) return word;
  const name = word.toLowerCase();
  return /[/=]|\.exe$/.test(name) ? name.replace(otherNames, "$1") : name;
}

/**
 * The words of a line of shell in one spelling, since commands have many: "/bin/rm", "RM" where disks
 * don't tell letter case, "r''m" and "{rm,x}". What ends a command becomes a word of its own.
 */
function plainWords(line: string): string[] {
  const text = line
    .replace(/\$?["']|\\/g, "")
    .replace(/\$\{?IFS\}?|[{},]/g, " ")
    .replace(/[;&|()<>`\n]/g, " ; ");
  return text.split(/\s+/).filter(Boolean).map(plainWord);
}

const quotedParts =
  /\\[^]|\$'([^'\\]*(?:\\[^][^'\\]*)*)'|'([^']*)'|\$?"([^"\\]*(?:\\[^][^"\\]*)*)"/g;
/** The innermost commands whose output becomes a word. */
const insertions = /[$<>]\(([^()]*)\)|`([^`]*)`/g;
const deepestInsertion = 4;
/** All but the one that stands for blanks. */
const variables = /\$\{(?!IFS)[^{}]*\}/g;
const redirections = /(?:\d{1,3}|&|\{\w{1,30}\})?(?:<<<|<<-?|<>|>>|>\||[<>])&?[ \t]*[^\s;&|()<>]+/g;

/**
 * The line as the shell cuts it into words, where a quoted text is one, whatever it holds, and so is
 * what a command in the line puts there. Each of them follows as a line of its own: the shell runs it,
 * or may be told to.
 */
function cutByQuotes(line: string): string[] {
  const texts: string[] = [];
  let whole = line.replace(quotedParts, (part, ...groups: (string | undefined)[]) => {
    const text = groups.slice(0, 3).find((group) => group !== undefined) ?? part;
    if (text !== part && /\s/.test(text)) texts.push(text);
    return text.replace(/[\s;&|()<>`{},]/g, "_");
  });
  whole = whole.replace(variables, "_");
  for (let depth = 0; depth < deepestInsertion; depth++) {
    whole = whole.replace(insertions, (_part, inner?: string, old?: string) => {
      texts.push(inner ?? old ?? "");
      return "_";
    });
  }
  return [whole.replace(redirections, " "), ...texts.flatMap(cutByQuotes)];
}

/**
 * The ways to read a command, since nobody but its shell can tell the right one. A backslash joins two
 * lines, but not behind another one, nor in a comment. A quote in a comment or in the text of a file
 * opens nothing, so each line is read by itself, too, and once as if quotes were nothing at all.
 */
function readingsOf(command: string): string[][] {
  const readings = [command, command.replaceAll("\\\n", "")].flatMap((text) => [
    text,
    cutByQuotes(text).join("\n"),
    text.split("\n").flatMap(cutByQuotes).join("\n"),
  ]);
  return Array.from(new Set(readings), plainWords);
}

/**
 * Tells of a program with its first arguments whether a line of shell runs it, perhaps among others,
 * behind another ("sudo rm"), or in quotes that the shell takes away (`bash -c "rm x"`).
 */
export function commandSearch(command: string): (target: string) => boolean {
  let readings: { words: string[]; known: Set<string> }[] | undefined;
  return (target) => {
    readings ??= readingsOf(command).map((words) => ({ words, known: new Set(words) }));
    const wanted = plainWords(target);
    return readings.some(
      ({ words, known }) => wanted.every((word) => known.has(word)) && follow(words, wanted),
    );
  };
}

const isOption = (word = "") => /^-./.test(word);
const isValue = (word = "") => /^[^-;]/.test(word);

/**
 * Whether the wanted words stand in this order, with nothing but options between them: "git -C folder
 * push" is "git push" too.
 */
function follow(words: readonly string[], wanted: readonly string[]): boolean {
  if (words.length * wanted.length > 20_000_000) throw new Error("Too slow.");
  /** Where the next wanted word may stand. */
  let places = words.map(() => true);
  for (const next of wanted) {
    const found = words.map((word, index) => places[index] === true && word === next);
    if (!found.includes(true)) return false;
    places = [];
    for (let index = 1; index < words.length; index++) {
      const [before, last] = [words[index - 2], words[index - 1]];
      places[index] =
        found[index - 1] === true ||
        (places[index - 1] === true && isOption(last)) ||
        (places[index - 2] === true && isOption(before) && isValue(last));
    }
  }
  return wanted.length > 0;
}
