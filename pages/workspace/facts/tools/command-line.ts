/** The folders in which only a system's owner puts programs. Anywhere else "bash" may be any program. */
const systemFolders = [
  String.raw`/(?:usr/)?bin/`,
  String.raw`/run/current-system/sw/bin/`,
  String.raw`[A-Z]:\\Windows\\(?:System32|SysWOW64)\\(?:WindowsPowerShell\\v1\.0\\)?`,
  String.raw`[A-Z]:\\Program Files\\PowerShell\\\d+\\`,
].join("|");
const shellName = String.raw`(?:zsh|bash|sh|dash|ksh|fish|pwsh|powershell)(?:\.exe)?`;
const shell = `(?:${systemFolders})?${shellName}`;
/** "-c" alone or among other letters ("-lc"); long options that happen to hold a "c" run no script. */
const scriptOption = "(?:-[a-z]{0,3}c[a-z]{0,3}|--?command)";

const isShell = new RegExp(`^${shell}$`, "i");
const isScriptOption = new RegExp(`^${scriptOption}$`, "i");
const scriptInShell = new RegExp(
  String.raw`^\s*(?:(?:/usr/bin/env\s+)?${shell}|"${shell}")\s+${scriptOption}\s+(\S[^]*)$`,
  "i",
);

/** A command as its user would type it: agents wrap theirs in `bash -lc '…'`. */
export function commandLineText(command: unknown): string {
  if (Array.isArray(command)) {
    const words = command.map(String);
    const [program = "", option = "", script = ""] = words;
    const isWrapped = words.length === 3 && isShell.test(program) && isScriptOption.test(option);
    return (isWrapped ? script : words.join(" ")).trim();
  }
  if (typeof command !== "string") return "";
  const script = scriptInShell.exec(command)?.[1];
  return script === undefined ? command.trim() : unquoted(script.trim());
}

/** How a shell writes one word: in pieces, each quoted in its own way. What it would expand is no such piece. */
const piece = /'([^']*)'|"((?:[^"\\]|\\[^])*)"|\\([^\n])|([\w@%+=:,./-]+)/y;

/** A script that is one word of the command, without its quotes; two quoted words are no such script. */
function unquoted(script: string): string {
  const parts: string[] = [];
  piece.lastIndex = 0;
  while (piece.lastIndex < script.length) {
    const [whole, single, double, escaped, plain] = piece.exec(script) ?? [];
    if (whole === undefined) return script;
    parts.push(single ?? double?.replace(/\\(["\\$`])/g, "$1") ?? escaped ?? plain ?? "");
  }
  return parts.join("").trim();
}
