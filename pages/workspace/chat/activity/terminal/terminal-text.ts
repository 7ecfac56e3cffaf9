/** A run of what a command said, with the look that it asked for. */
export interface TerminalRun {
  text: string;
  classes: string;
}

export interface TerminalText {
  /** What can be read, without any control sequence. */
  plain: string;
  parts: TerminalRun[];
  lines: number;
}

const colours = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"];

const escape = "\u001b";
// Titles, links and marks for the terminal itself.
const systemCommand = new RegExp(`${escape}\\][^]*?(?:\u0007|${escape}\\\\|$)`, "g");
// oxlint-disable-next-line no-control-regex -- these are what is taken out
const controls = /[\u0000-\u0008\u000b\u000c\u000e-\u001a\u007f]/g;
const unfinished = new RegExp(`${escape}(?:\\[[0-?]*[ -/]*)?$`);
const sequence = new RegExp(
  `${escape}\\[([\\d;]*)m|${escape}\\[[0-?]*[ -/]*[@-~]|${escape}[()][0-2A-Z]`,
  "g",
);

interface Style {
  colour?: string | undefined;
  bold?: boolean;
  dim?: boolean;
  italic?: boolean;
  underline?: boolean;
}

const changes = new Map<number, Style>([
  [1, { bold: true }],
  [2, { dim: true }],
  [3, { italic: true }],
  [4, { underline: true }],
  [22, { bold: false, dim: false }],
  [23, { italic: false }],
  [24, { underline: false }],
  [39, { colour: undefined }],
]);

/** What follows "38" and "48" tells a colour that isn't shown. */
const colourLength = new Map([
  [2, 5],
  [5, 3],
]);

function styled(before: Style, parameters: string): Style {
  const codes = parameters.split(";").map(Number);
  let style = before;
  for (let index = 0; index < codes.length; index++) {
    const code = codes[index] ?? 0;
    if (code === 0) style = {};
    else if (code === 38 || code === 48) {
      index += (colourLength.get(codes[index + 1] ?? 0) ?? 1) - 1;
    } else if ((code >= 30 && code <= 37) || (code >= 90 && code <= 97)) {
      style = { ...style, colour: colours[code % 10] };
    } else style = { ...style, ...changes.get(code) };
  }
  return style;
}

const classesOf = ({ colour, ...marks }: Style) =>
  [colour, ...(["bold", "dim", "italic", "underline"] as const).filter((mark) => marks[mark])]
    .filter(Boolean)
    .map((name) => `ansi-${name}`)
    .join(" ");

/** More looks than this are noise, and slow to draw. */
const mostParts = 5000;

/** What a command wrote for a terminal, as text. */
export function cleanTerminalText(given: string | null | undefined): TerminalText {
  const text = (given ?? "")
    .replace(systemCommand, "")
    .replace(/\r\n?/g, "\n")
    .replace(controls, "")
    .replace(unfinished, "");
  const parts: TerminalRun[] = [];
  let [style, end]: [Style, number] = [{}, 0];
  const add = (to: number) => {
    if (to > end) parts.push({ text: text.slice(end, to), classes: classesOf(style) });
  };
  for (const found of text.matchAll(sequence)) {
    add(found.index);
    end = found.index + found[0].length;
    if (found[1] !== undefined) style = styled(style, found[1]);
  }
  add(text.length);

  const plain = parts.map((part) => part.text).join("");
  return {
    plain,
    parts: parts.length > mostParts ? [{ text: plain, classes: "" }] : parts,
    lines: plain === "" ? 0 : plain.replace(/\n$/, "").split("\n").length,
  };
}

const shellTokens = [
  ["tok-string", String.raw`"(?:\\[^]|[^"\\])*"|'(?:\\[^]|[^'\\])*'`],
  ["tok-attr", String.raw`(?<!\S)--?[A-Za-z][\w-]*(?:=\S+)?`],
  ["tok-operator", "[|&;<>]+"],
  ["tok-attr", String.raw`\b[A-Za-z_]\w*(?==)`],
] as const;
const shellPattern = new RegExp(shellTokens.map(([, pattern]) => `(${pattern})`).join("|"), "g");

/** A command line in pieces; those with a class are coloured. */
export function highlightShellCommand(command: string): TerminalRun[] {
  const runs: TerminalRun[] = [];
  let end = 0;
  const add = (text: string, classes: string) => {
    if (text) runs.push({ text, classes });
  };
  for (const found of command.matchAll(shellPattern)) {
    const kind = found.findIndex((group, index) => index > 0 && group !== undefined);
    add(command.slice(end, found.index), "");
    add(found[0], shellTokens[kind - 1]?.[0] ?? "");
    end = found.index + found[0].length;
  }
  add(command.slice(end), "");
  return runs;
}
