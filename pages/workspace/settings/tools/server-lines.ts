const lines = (text: string) =>
  text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);

function entriesOf(
  text: string,
  read: (line: string) => readonly [name: string, value: string] | undefined,
): Record<string, string> | undefined {
  const entries = lines(text).map(read);
  return entries.every((entry) => entry !== undefined) ? Object.fromEntries(entries) : undefined;
}

/** Variables, one "NAME=value" a line; nothing when a line is something else. */
export const parseEnvLines = (text: string): Record<string, string> | undefined =>
  entriesOf(text, (line) => {
    const [, name, value] = /^([A-Za-z_]\w*)=(.*)$/.exec(line) ?? [];
    return name === undefined ? undefined : [name, value ?? ""];
  });

/** Headers, one "Name: value" a line, or a token that stands alone. */
export const parseHeaderLines = (text: string): Record<string, string> | undefined =>
  entriesOf(text, (line) => {
    const [, name, value] = /^([\w!#$%&'*+.^`|~-]+)\s*:\s*(\S.*)$/.exec(line) ?? [];
    if (name && value) return [name, value];
    return /^bearer\s+\S/i.test(line) ? ["Authorization", line] : undefined;
  });

/** Each line is one argument, with the blanks that it has. */
export const parseArguments = (text: string): string[] =>
  text.split(/\r?\n/).filter((line) => line.trim() !== "");

/** Variables or headers as they are typed, one a line. */
export const linesOf = (entries: Readonly<Record<string, string>> = {}, sign: string): string =>
  Object.entries(entries)
    .map(([name, value]) => name + sign + value)
    .join("\n");
