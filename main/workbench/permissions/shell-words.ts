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
/**
 * What is left of dollar signs that stand for more than a variable's value, or for themselves. Before a
 * comma they don't: bash makes "$_" of "{$,x}_".
 */
const otherDollars = /\$(?!$|[\s/.:%)\]|\\])|\0\[/;
/**
 * These hold one absolute path, which is no option. Without quotes a space would still split it, and
 * what follows can make something else of it: "$HOME:t" in zsh, "$HOME{X,Y}" in bash.
 */
const homeFolder = /^\$(?:HOME|\{HOME\})(?=\/|$)/;
const knownFolder = /^\$(?:HOME|PWD|\{(?:HOME|PWD)\})(?=\/|$)/;
/** PowerShell runs what stands between braces as a command. */
const openBlock = /\{[^}]*$/;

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
    const isQuoted = double !== undefined;
    const open = (isQuoted ? double.replace(/\\./g, "\\") : part)
      .replace(isQuoted ? knownFolder : homeFolder, "/")
      .replace(variable, "\0");
    if (dollar || otherDollars.test(open) || (!isQuoted && openBlock.test(part))) return undefined;
    hasVariable ||= open.includes("\0");
    hasPattern ||= !isQuoted && /[*?[{]/.test(part);
    text += double?.replace(/\\([$"\\])/g, "$1") ?? part;
  }
  return { text, mayBecomeOption: hasVariable || (hasPattern && /^[-*?[{]/.test(text)) };
}
