/** Folders in which people keep what is their own. What every computer has, such as /usr/bin, tells nothing of them. */
const ownFolders =
  "home|Users|root|tmp|var|private|mnt|media|Volumes|opt|srv|etc|workspaces?".split("|");

/** What ends a name in a running text. An apostrophe may stand inside. */
const inName = String.raw`(?:[^\s\\/"'\x60<>|?*:=]|'(?=\w))`;
const inWord = String.raw`(?:[^\s.\\/"'\x60<>|?*:=]|'(?=\w))`;
const inLastName = String.raw`(?:[^\s\\/"'\x60<>|?*:=,;()[\]{}]|'(?=\w))`;
/** Folders may have blanks in their names; a word with an ending, such as "a.txt", is a file instead. */
const wayBehind = (separator: string) =>
  String.raw`(?:${separator}(?:(?:${inWord}+\\? ){0,5}${inName}+(?=${separator}))?)*${inLastName}*`;

const webAddress = String.raw`\b(?:https?|wss?|ftp|ssh|git):\/\/[^\s"'\x60<>?#]*`;
const windowsPath = String.raw`(?:(?<![A-Za-z\d])[A-Za-z]:|(?<![\\\w])\\{2,4}[\w.-]+)(?=[\\/])${wayBehind(String.raw`[\\/]+`)}`;
/** "src/home/a" is no whole path, but "-I/home/a" holds one. */
const atStart = String.raw`(?:(?<![\w.~-])|(?<=\s-[A-Za-z]))`;

const literal = (text: string) => text.replace(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
const homeFolder = /^(?:\/home\/[^/]+|\/Users\/[^/]+|\/root|[A-Za-z]:[\\/]+Users[\\/]+[^\\/]+|~)$/i;

/** Where paths begin that shall stay on this computer. */
export interface PrivatePlaces {
  readonly paths: RegExp;
  readonly homes: ReadonlySet<string>;
}

const withoutEnd = (path: string) => path.replace(/[\\/]+$/, "");

/** `folders`: those of a chat, which may lie anywhere; `home`: the user's own, which often has their name. */
export function privatePlaces(folders: readonly string[] = [], home = ""): PrivatePlaces {
  const known = [...new Set([home, ...folders].map(withoutEnd))].filter((path) =>
    /[\\/][^\\/]+/.test(path),
  );
  const tops = known.flatMap((path) => /^\/([^/]+)/.exec(path)?.[1] ?? []);
  const roots = [...new Set([...ownFolders, ...tops])].map(literal).join("|");
  const whole = known
    .toSorted((a, b) => b.length - a.length)
    .map(
      (path) =>
        `${path
          .split(/[\\/]+/)
          .map(literal)
          .join(String.raw`[\\/]+`)}(?![\\w-])`,
    );
  const begins = [...whole, `/(?:${roots})(?=/)`, "~(?=/)"].join("|");
  const path = `(?:file://)?${atStart}(?:${begins})${wayBehind("/+")}`;
  return {
    paths: new RegExp(`(${webAddress})|${windowsPath}|${path}`, "g"),
    homes: new Set(home ? [withoutEnd(home)] : []),
  };
}

/** Leaves of each path only the last name, and of the user's folder not even that. */
export function withoutPaths(text: string, { paths, homes }: PrivatePlaces): string {
  return text.replace(paths, (found: string, address?: string) => {
    if (address !== undefined) return found;
    const path = withoutEnd(found.replace(/^file:\/\//, ""));
    if (homes.has(path) || homeFolder.test(path)) return "~";
    return path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);
  });
}
