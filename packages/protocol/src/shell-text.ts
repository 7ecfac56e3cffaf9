/** Stands in a word for what only the shell knows: the output of a command. */
export const insertion = "$()";

/** One program with its arguments, as a shell would start it, but for variables and patterns. */
export interface ShellCommand {
  words: string[];
  /** What the shell hands to it as input, where that stands in the text itself. */
  input?: string;
}

/** Deeper commands in commands are written by nobody. */
const deepest = 20;

/**
 * All commands of a text for a POSIX shell, also those whose output becomes a word of another. Nothing when
 * no shell would take the text, or nobody could say what it does with it.
 */
export function readShellText(text: string, depth = 0): ShellCommand[] | undefined {
  if (depth > deepest) return undefined;
  try {
    return new ShellText(text, depth).read();
  } catch (error) {
    if (error instanceof UnreadableText) return undefined;
    throw error;
  }
}

class UnreadableText extends Error {
  override name = "UnreadableText";
}

interface HereText {
  command: ShellCommand;
  end: string;
  /** The shell leaves the text as it is. */
  isPlain: boolean;
  mayBeIndented: boolean;
}

class ShellText {
  readonly #text: string;
  readonly #depth: number;
  readonly #found: ShellCommand[] = [];
  readonly #hereTexts: HereText[] = [];
  #at = 0;
  #command: ShellCommand = { words: [] };
  #word: string | undefined;
  /** The word names a file that the command reads or writes, and is none of its arguments. */
  #isFile = false;

  constructor(text: string, depth: number) {
    this.#text = text;
    this.#depth = depth;
  }

  read(): ShellCommand[] {
    while (this.#at < this.#text.length) this.#readNext();
    this.#endCommand();
    return this.#found;
  }

  #readNext(): void {
    const mark = this.#next() ?? "";
    if (mark === "\n") {
      this.#endCommand();
      this.#skipHereTexts();
    } else if (mark === " " || mark === "\t" || mark === "\r") this.#endWord();
    else if (mark === "#" && this.#word === undefined) this.#take(/[^\n]*/y);
    else if (mark === "\\") this.#add(this.#next()?.replace("\n", "") ?? mark);
    else if (mark === "'") this.#add(this.#upTo("'"));
    else if (mark === '"') this.#readQuoted();
    else if (mark === "$" || mark === "`") this.#add(this.#inserted(mark));
    else if (mark === "<" || mark === ">") this.#redirect(mark);
    else if (mark === "&" && this.#text[this.#at] === ">") this.#endWord();
    else if (/[;&|()]/.test(mark)) this.#endCommand();
    else this.#add(mark + (this.#take(/[^\s#\\'"$`<>;&|()]+/y)[0] ?? ""));
  }

  #next(): string | undefined {
    this.#at += 1;
    return this.#text[this.#at - 1];
  }

  #take(pattern: RegExp): readonly (string | undefined)[] {
    pattern.lastIndex = this.#at;
    const match = pattern.exec(this.#text);
    if (match) this.#at = pattern.lastIndex;
    return match ?? [];
  }

  #upTo(mark: string): string {
    const end = this.#text.indexOf(mark, this.#at);
    if (end < 0) throw new UnreadableText();
    const part = this.#text.slice(this.#at, end);
    this.#at = end + mark.length;
    return part;
  }

  #add(text: string): void {
    this.#word = (this.#word ?? "") + text;
  }

  #readQuoted(): void {
    this.#add("");
    for (;;) {
      const mark = this.#next();
      if (mark === undefined) throw new UnreadableText();
      if (mark === '"') return;
      if (mark === "\\") this.#add(this.#take(/["\\$`\n]/y)[0]?.replace("\n", "") ?? mark);
      else if (mark === "$" || mark === "`") this.#add(this.#inserted(mark));
      else this.#add(mark + (this.#take(/[^"\\$`]+/y)[0] ?? ""));
    }
  }

  /** Reads what follows a mark that begins a variable or a command. */
  #inserted(mark: string): string {
    if (mark === "`") {
      let inner = "";
      for (;;) {
        inner += this.#take(/[^`\\]*/y)[0] ?? "";
        const [next] = this.#take(/\\[^]|`/y);
        if (next === undefined) throw new UnreadableText();
        if (next === "`") break;
        inner += /[`\\$]/.test(next[1] ?? "") ? next[1] : next;
      }
      return this.#insert(inner);
    }
    if (this.#text[this.#at] === "(") {
      this.#at += 1;
      return this.#insert(this.#inBrackets());
    }
    return this.#text[this.#at] === "{" ? `$${this.#upTo("}")}}` : "$";
  }

  #insert(text: string): string {
    const inner = readShellText(text, this.#depth + 1);
    if (!inner) throw new UnreadableText();
    this.#found.push(...inner);
    return insertion;
  }

  /** Up to the bracket that closes the one before; those in quotes close nothing. */
  #inBrackets(): string {
    const start = this.#at;
    const parts = /\\[^]|'[^']*'|"(?:[^"\\]|\\[^])*"|[()]|[^]/y;
    for (let open = 1; open > 0;) {
      const [part] = this.#take(parts);
      if (part === undefined) throw new UnreadableText();
      if (part === "(") open += 1;
      if (part === ")") open -= 1;
    }
    return this.#text.slice(start, this.#at - 1);
  }

  #redirect(mark: string): void {
    if (this.#text[this.#at] === "(") {
      // The command's output, or what it takes, has the name of a file here.
      this.#at += 1;
      this.#add(this.#insert(this.#inBrackets()));
      return;
    }
    // The number of what is redirected: "2>".
    if (/^\d+$/.test(this.#word ?? "")) this.#word = undefined;
    this.#endWord();
    const [more = ""] = this.#take(/<<|<-?|[>&|]*/y);
    if (mark === "<" && (more === "<" || more === "<-")) {
      this.#beginHereText(more === "<-");
    } else {
      this.#take(/[ \t]*/y);
      this.#isFile = true;
    }
  }

  #beginHereText(mayBeIndented: boolean): void {
    this.#take(/[ \t]*/y);
    const [name = ""] = this.#take(/(?:\\.|'[^'\n]*'|"[^"\n]*"|[^\s;&|<>()'"\\])+/y);
    const end = name.replace(/['"\\]/g, "");
    const isPlain = end !== name;
    this.#hereTexts.push({ command: this.#command, end, isPlain, mayBeIndented });
  }

  #skipHereTexts(): void {
    for (const { command, end, isPlain, mayBeIndented } of this.#hereTexts.splice(0)) {
      const lines: string[] = [];
      for (;;) {
        if (this.#at >= this.#text.length) break;
        const [line = ""] = this.#take(/[^\n]*/y);
        this.#at += 1;
        if ((mayBeIndented ? line.replace(/^\t+/, "") : line) === end) break;
        lines.push(line);
      }
      command.input = lines.join("\n");
      if (!isPlain) this.#readInsertions(command.input);
    }
  }

  /** In such a text quotes mean nothing, but commands are run. */
  #readInsertions(text: string): void {
    const marked = text.replace(/\\?"/g, '\\"');
    if (/\$\(|`/.test(marked)) this.#insert(`: "${marked}"`);
  }

  #endWord(): void {
    if (this.#word === undefined) return;
    if (!this.#isFile) this.#command.words.push(this.#word);
    this.#word = undefined;
    this.#isFile = false;
  }

  #endCommand(): void {
    this.#endWord();
    if (this.#command.words.length === 0) return;
    this.#found.push(this.#command);
    this.#command = { words: [] };
  }
}
