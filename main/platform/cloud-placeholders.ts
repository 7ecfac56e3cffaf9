import type { Stats } from "node:fs";
import { win32 } from "node:path";
import type { run as runProgram } from "@zundra/system/run";
import { type SystemCommand, systemToolEnvironment } from "@zundra/system/system-command";
import * as z from "zod";
import { askPowershell, cleanOutput, powershellArguments } from "./powershell.ts";

type EntryStatus = Pick<Stats, "isFile" | "isDirectory" | "size" | "blocks">;

/** Files whose content a cloud drive keeps elsewhere: reading one would fetch it. */
export type PlaceholderTest = (path: string, info: EntryStatus) => boolean;

/** The same for many files, since each question to the system costs a process. */
export interface CloudFiles {
  /** What takes room on the disk is here, and so is what is empty. */
  mayBeElsewhere(info: EntryStatus): boolean;
  /** Those of the files whose content is elsewhere, or of which nobody can tell. */
  findElsewhere(paths: readonly string[]): Promise<ReadonlySet<string>>;
}

/** For systems whose cloud drives fetch nothing by themselves. */
export const noCloudFiles: CloudFiles = {
  mayBeElsewhere: () => false,
  findElsewhere: async () => new Set(),
};

const mayBeElsewhere = (info: EntryStatus): boolean =>
  info.isFile() && info.size > 0 && info.blocks === 0;

/** Only files and folders can be elsewhere, and few of them need a question. */
const isWorthAsking = (info: EntryStatus): boolean => info.isDirectory() || mayBeElsewhere(info);

/** The flag that macOS calls SF_DATALESS. */
const datalessFlag = 0x40000000;

/** Offline, recall on open, recall on data access. */
const placeholderAttributes = 0x1000 | 0x40000 | 0x400000;

const listingLifetimeMs = 1000;
const listingsKept = 128;

const listingSchema = z.array(z.object({ name: z.string(), flags: z.int() }));

export function darwinPlaceholderTest(run: SystemCommand): PlaceholderTest {
  return (path, info) => {
    if (!isWorthAsking(info)) return false;
    const answer = run("/usr/bin/stat", ["-f", "%f", path], { timeoutMs: 1000 });
    const flags = answer.output.trim();
    if (answer.status !== 0 || !/^\d+$/.test(flags)) throw unavailable();
    return hasAnyFlag(Number(flags), datalessFlag);
  };
}

export function windowsCloudPlaceholderAttributes(attributes: number): boolean {
  return hasAnyFlag(attributes, placeholderAttributes);
}

/**
 * Windows tells attributes quickest for a whole folder at once, so each listing serves the files that
 * are asked for within the next second.
 */
export function windowsPlaceholderTest(run: SystemCommand, now = Date.now): PlaceholderTest {
  const listings = new Map<string, { expires: number; attributes: Map<string, number> }>();

  function attributesIn(folder: string): Map<string, number> {
    const known = listings.get(folder);
    const start = now();
    if (known && known.expires > start) return known.attributes;
    const attributes = listAttributes(run, folder);
    listings.delete(folder);
    const [oldest] = listings.keys();
    if (oldest !== undefined && listings.size >= listingsKept) listings.delete(oldest);
    listings.set(folder, { expires: start + listingLifetimeMs, attributes });
    return attributes;
  }

  return (path, info) => {
    if (!isWorthAsking(info)) return false;
    const name = win32.basename(path).toLowerCase();
    const attributes = attributesIn(win32.dirname(path)).get(name);
    if (attributes === undefined) throw unavailable();
    return windowsCloudPlaceholderAttributes(attributes);
  };
}

function listAttributes(run: SystemCommand, folder: string): Map<string, number> {
  const script =
    "ConvertTo-Json -Compress -InputObject @(" +
    "Get-ChildItem -LiteralPath $env:ZUNDRA_PLACEHOLDER_DIRECTORY -Force | ForEach-Object {" +
    " @{ name = $_.Name; flags = [BitConverter]::ToUInt32([BitConverter]::GetBytes([int]$_.Attributes), 0) } })";
  const output = askPowershell(run, script, {
    timeoutMs: 5000,
    maximumBytes: 8 * 1024 * 1024,
    variables: { ZUNDRA_PLACEHOLDER_DIRECTORY: folder },
  });
  const listing = listingSchema.safeParse(parseJson(output));
  if (!listing.success) throw unavailable();
  for (const { flags } of listing.data) windowsCloudPlaceholderAttributes(flags);
  return new Map(listing.data.map(({ name, flags }) => [name.toLowerCase(), flags]));
}

interface FlagsQuestion {
  file: string;
  args: readonly string[];
  /** Stands between the paths that the tool reads. */
  separator: string;
  /** The flags of what is elsewhere. */
  elsewhere: number;
}

/** The tool prints a line for each file that it knows: its flags as a number, a space and its path. */
function cloudFiles(run: typeof runProgram, question: FlagsQuestion): CloudFiles {
  const { file, args, separator, elsewhere } = question;

  async function findHere(paths: readonly string[]): Promise<Set<string>> {
    const { stdout } = await run(file, args, {
      env: systemToolEnvironment(),
      input: paths.join(separator),
      timeoutMs: 60_000,
      maximumBytes: 32 * 1024 * 1024,
    });
    const lines = cleanOutput(stdout.toString()).matchAll(/^(\d+) ([^\r\n]+)/gm);
    const here = Array.from(lines).filter(([, flags]) => !hasAnyFlag(Number(flags), elsewhere));
    return new Set(here.map(([, , path = ""]) => path));
  }

  return {
    mayBeElsewhere,
    async findElsewhere(paths) {
      const here = await findHere(paths).catch(() => new Set());
      return new Set(paths.filter((path) => !here.has(path)));
    },
  };
}

export const darwinCloudFiles = (run: typeof runProgram): CloudFiles =>
  cloudFiles(run, {
    file: "/usr/bin/xargs",
    args: ["-0", "/usr/bin/stat", "-L", "-f", "%f %N"],
    separator: "\0",
    elsewhere: datalessFlag,
  });

const attributesScript = `
$paths = New-Object IO.StreamReader ([Console]::OpenStandardInput()), ([Text.Encoding]::UTF8)
while ($null -ne ($path = $paths.ReadLine())) {
  try { [Console]::Out.WriteLine('{0} {1}', [int][IO.File]::GetAttributes($path), $path) } catch {}
}`;

export const windowsCloudFiles = (run: typeof runProgram): CloudFiles =>
  cloudFiles(run, {
    file: "powershell.exe",
    // Else it reads the paths itself.
    args: ["-InputFormat", "None", ...powershellArguments(attributesScript)],
    separator: "\n",
    elsewhere: placeholderAttributes,
  });

function parseJson(text: string | undefined): unknown {
  try {
    return JSON.parse(text ?? "");
  } catch {
    return undefined;
  }
}

function hasAnyFlag(word: number, flags: number): boolean {
  if (!Number.isInteger(word) || word < 0 || word > 0xffffffff) throw unavailable();
  return (word & flags) !== 0;
}

function unavailable(): Error {
  return new Error("file_metadata_unavailable");
}
