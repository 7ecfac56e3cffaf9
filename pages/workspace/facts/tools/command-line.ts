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

/** A script that is quoted as a whole, without its quotes; two quoted words are no such script. */
function unquoted(script: string): string {
  const inner = script.slice(1, -1);
  if (script.length < 2) return script;
  if (script.startsWith("'") && script.endsWith("'")) {
    const isWhole = !inner.replaceAll(String.raw`'\''`, "").includes("'");
    return isWhole ? inner.replaceAll(String.raw`'\''`, "'").trim() : script;
  }
  if (script.startsWith('"') && script.endsWith('"')) {
    const isWhole = /^(?:[^"\\]|\\[^])*$/.test(inner);
    return isWhole ? inner.replace(/\\(["\\$`])/g, "$1").trim() : script;
  }
  return script;
}
