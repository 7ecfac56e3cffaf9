/** Folders in which people keep what is their own. What every computer has, such as /usr/bin, tells nothing of them. */
const ownFolders = [
  "home|Users|root|tmp|var|private|mnt|media|Volumes|opt|srv|etc|workspaces?",
  "run/(?:media|user)|sdcard|[a-z]/Users|nas|u|System/Volumes",
].join("|");
/** In code "/media/a.png" is an address of its web page, and "/root/g" a piece of code. */
const homeOfSomebody = String.raw`(?:home|Users|System/Volumes/Data/Users)(?=/[\w.-]+/)`;

/** What ends a name in a running text. An apostrophe may stand inside. */
const inName = String.raw`(?:[^\s\\/"'\x60<>|?*:=]|'(?=\w))`;
const inWord = String.raw`(?:[^\s.\\/"'\x60<>|?*:=]|'(?=\w))`;
const inLastName = String.raw`(?:[^\s\\/"'\x60<>|?*:=,;()[\]{}]|'(?=\w))`;
/** "1. Taxes", "2026.01 Harbour", "St. Mary". */
const shortened = String.raw`v?\d{1,4}(?:\.\d{1,4}){0,3}\.?|(?:Dr|Mrs?|Ms|No|Nr|Prof|St)\.`;
/** Folders may have blanks in their names; a word with an ending, such as "a.txt", is a file instead. */
const wayBehind = (separator: string) =>
  String.raw`(?:${separator}(?:(?:(?:${shortened}|${inWord}+)\\? ){0,5}${inName}+(?=${separator}))?)*${inLastName}*`;

const webAddress = String.raw`\b(?:https?|wss?|ftp|ssh|git):\/\/[^\s"'\x60<>?#]*`;
const windowsPath = (begins: string) =>
  String.raw`(?:(?<![A-Za-z\d])(?:${begins})|(?<![\\\w])\\{2,4}[\w.$-]+(?=[\\/]))${wayBehind(String.raw`[\\/]+`)}`;
/** "src/home/a" is no whole path, but "-I/home/a" holds one, and so does a text with "\n" before it. */
const atStart = String.raw`(?:(?<![\w.~-])|(?<=\s-[A-Za-z]|\\[nrt]))`;

const literal = (text: string) => text.replace(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
const homeFolder = /^(?:\/home\/[^/]+|\/Users\/[^/]+|\/root|[A-Za-z]:\/Users\/[^/]+|~)$/i;

interface Trace {
  /** With what leads to the folder, and the way behind it. */
  pattern: RegExp;
  /** Stands for the folder itself. */
  name: string;
}

/** Where paths begin that shall stay on this computer. */
export interface PrivatePlaces {
  readonly paths: RegExp;
  readonly homes: ReadonlySet<string>;
  /** The user's folders wherever else they stand: in addresses, and in names that programs make of them. */
  readonly traces: readonly Trace[];
  /** The name with which the user logs in, as a shell shows it. */
  readonly account: RegExp;
}

const withSlashes = (path: string) => path.replace(/[\\/]+/g, "/").replace(/(?<=.)\/$/, "");
const segmentsOf = (path: string) =>
  path.split(/[\\/]+/).filter((name) => !/^(?:[a-z]:)?$/i.test(name));

const separator = String.raw`(?:\\u002f|[\\/]{1,4}|%2F|%5C|&#x2f;|&#47;)`;
const separators = new RegExp(separator, "i");

function tracesOf(path: string, name: string): Trace[] {
  const names = segmentsOf(path);
  // A single name, such as "root", is also a word.
  if (names.length < 2) return [];
  const ways = names.map((name) => {
    const forms = new Set([name, name.normalize("NFD"), encodeURIComponent(name)]);
    return `(?:${[...forms].map(literal).join("|")})`;
  });
  const way = ways.join(separator);
  const joined = names.map((name) => name.replace(/[^A-Za-z\d]/g, "-")).join("-");
  return [
    String.raw`(${separator}?)${way}(?![\w-])((?:[^\s"'\x60<>()[\]{},;|&]|&#\w{2,3};)*)`,
    String.raw`()-${joined}(?![A-Za-z\d])[\w-]*()`,
  ].map((pattern) => ({ pattern: new RegExp(pattern, "gi"), name }));
}

const withoutTrace = (text: string, { pattern, name }: Trace) =>
  text.replace(
    pattern,
    (_found, lead: string, behind: string) =>
      lead + (behind.split(separators).findLast(Boolean) ?? name),
  );

/** How a shell asks for the next command: with the name of whoever is logged in, here or elsewhere. */
const shellPrompt = String.raw`(?<![\w.@-])(?!root@|user@)[\w.-]{1,64}(?=@[\w.-]{1,64}:[^\s$#]{0,200}[$#](?:\s|$))`;

function accountNames(home: string, account: string): RegExp {
  const [, ...folders] = segmentsOf(home);
  const names = [folders.at(-1) ?? "", account].filter((name) => name && name !== "root");
  const user = `(?:${[...new Set(names)].map(literal).join("|")})`;
  const shown = [
    String.raw`(?<![\w.@-])${user}(?=@[\w-]{1,64}(?!\.?[\w-]))`,
    String.raw`(?<=[r-][w-][\w-]\S?\s{1,9}\d{1,9}\s{1,9}(?:${user}\s{1,9})?)${user}(?=\s)`,
    String.raw`(?<=:\S{1,64} )${user}(?=\$)`,
    String.raw`(?<=id=\d{1,9}\()${user}(?=\))`,
    String.raw`(?<=(?:^|\s)~)${user}(?=/)`,
  ];
  return new RegExp([shellPrompt, ...(names.length > 0 ? shown : [])].join("|"), "g");
}

const lastName = (path: string) =>
  path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);

interface Whereabouts {
  /** Those of a chat, which may lie anywhere. */
  folders?: readonly string[];
  /** The user's own, which often has their name. */
  home?: string;
  /** The name with which they log in, where that is another one. */
  account?: string;
  /** Only what is surely somebody's, so that code and pages work as before. */
  inCode?: boolean;
}

export function privatePlaces({
  folders = [],
  home = "",
  account = "",
  inCode,
}: Whereabouts = {}): PrivatePlaces {
  const own = withSlashes(home);
  const known = [...new Set([home, ...folders].map(withSlashes))].filter((path) =>
    /\/[^/]/.test(path),
  );
  // Bounded, since a text may consist of them.
  const slash = String.raw`\\{0,3}/{1,9}`;
  const tops = known.flatMap((path) => /^\/([^/]+)/.exec(path)?.[1] ?? []).map(literal);
  const roots = inCode ? homeOfSomebody : [...new Set(tops), ownFolders].join("|");
  const longestFirst = known.toSorted((a, b) => b.length - a.length);
  const whole = (isWindows: boolean, between: string) =>
    longestFirst
      .filter((path) => path.startsWith("/") !== isWindows)
      .map((path) => `${path.split("/").map(literal).join(between)}(?![\\w-])`);
  // In code "~/" may also begin the name of a module.
  const ownHome = inCode ? [] : [String.raw`(?:~|\$HOME|\$\{HOME\})(?=/)`];
  const begins = [...whole(false, slash), `${slash}(?:${roots})(?=${slash})`, ...ownHome].join("|");
  const path = `(?:file://)?${atStart}(?:${begins})${wayBehind(slash)}`;
  const drive = inCode
    ? String.raw`[A-Za-z]:[\\/]+Users(?=[\\/])`
    : String.raw`(?:[A-Za-z]:|%\w+%|\$env:\w+)(?=[\\/])`;
  const drives = [...whole(true, String.raw`[\\/]{1,9}`), drive].join("|");
  return {
    paths: new RegExp(`(${webAddress})|${windowsPath(drives)}|${path}`, "g"),
    homes: new Set(own ? [own] : []),
    traces: known.flatMap((path) => tracesOf(path, path === own ? "~" : lastName(path))),
    account: accountNames(home, account),
  };
}

/** Leaves of each path only the last name, and of the user's folder not even that. */
export function withoutPaths(text: string, places: PrivatePlaces): string {
  const { paths, homes, traces, account } = places;
  const cleaned = text.replace(paths, (found: string, address?: string) => {
    if (address !== undefined) return found;
    const path = withSlashes(found.replace(/^file:\/\//, ""));
    return homes.has(path) || homeFolder.test(path) ? "~" : lastName(path);
  });
  const untraced = traces.reduce(withoutTrace, cleaned);
  return untraced.replace(account, "user");
}
