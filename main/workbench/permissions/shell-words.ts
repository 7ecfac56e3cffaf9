/** A word of a shell command as its program gets it, as far as the line alone tells. */
export interface ShellWord {
  /** Without quotes; variables and patterns stand as they were written. */
  text: string;
  /** Whether the shell may make an option of it, since variables and files can hold any text. */
  mayBecomeOption: boolean;
}

const commandEnd = /^\s*(?:&&|\|\||[;|])\s*/;
/** The name of a file that a command reads from counts as one of its words. */
const wordEnd = /^[\s<]+/;
const word = /^(?:\\.|'[^']*'|"(?:[^"\\]|\\.)*"|[^\s'"\\;&|<>()`])+/;

/**
 * Reads the commands of one line with their words. Gives nothing for a line with syntax beyond quotes,
 * variables, patterns, pipes and lists of commands: nobody can tell then what it would do.
 */
export function readShellCommands(line: string): ShellWord[][] | undefined {
  const commands: ShellWord[][] = [[]];
  for (let rest = line.trim(); rest !== "";) {
    const end = commandEnd.exec(rest)?.[0];
    const raw = end ?? wordEnd.exec(rest)?.[0] ?? word.exec(rest)?.[0];
    if (raw === undefined) return undefined;
    if (end !== undefined) {
      commands.push([]);
    } else if (!wordEnd.test(raw)) {
      const read = readWord(raw);
      if (!read) return undefined;
      commands.at(-1)?.push(read);
    }
    rest = rest.slice(raw.length);
  }
  return commands;
}

/** The last is what gives the quotes behind it another meaning. */
const quotedParts = /\\(.)|'([^']*)'|"((?:[^"\\]|\\.)*)"|(?:[^'"\\$]|\$(?!['"]))+|(\$)/g;

const variable = /\$(?:[a-z]\w*|\{[a-z]\w*\})/gi;
/** What is left of dollar signs that stand for more than a variable's value, or for themselves. */
const otherDollars = /\$(?!$|[\s/.,:%)\]|\\])|\0\[/;
/** These hold one absolute path, which is no option. Without quotes a space would still split it. */
const homeFolder = /^\$\{?HOME\b/;
const knownFolder = /^\$\{?(?:HOME|PWD)\b/;

function readWord(raw: string): ShellWord | undefined {
  let text = "";
  let hasVariable = false;
  let hasPattern = false;
  for (const [part, escaped, single, double, dollar] of raw.matchAll(quotedParts)) {
    const literal = escaped ?? single;
    if (literal !== undefined) {
      text += literal;
      continue;
    }
    const open = double?.replace(/\\./g, "\\") ?? part;
    if (dollar || otherDollars.test(open.replace(variable, "\0"))) return undefined;
    const harmless = double === undefined ? homeFolder : knownFolder;
    hasVariable ||= (open.match(variable) ?? []).some((name) => !harmless.test(name));
    hasPattern ||= double === undefined && /[*?[{]/.test(part);
    text += double?.replace(/\\([$"\\])/g, "$1") ?? part;
  }
  return { text, mayBecomeOption: hasVariable || (hasPattern && /^[-*?[{]/.test(text)) };
}
