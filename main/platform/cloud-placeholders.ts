import type { Stats } from "node:fs";
import { win32 } from "node:path";
import type { SystemCommand } from "@zundra/system/system-command";
import * as z from "zod";
import { askPowershell } from "./powershell.ts";

/** Files whose content a cloud drive keeps elsewhere: reading one would fetch it. */
export type PlaceholderTest = (
  path: string,
  info: Pick<Stats, "isFile" | "isDirectory">,
) => boolean;

/** The flag that macOS calls SF_DATALESS. */
const datalessFlag = 0x40000000;

/** Offline, recall on open, recall on data access. */
const placeholderAttributes = 0x1000 | 0x40000 | 0x400000;

const listingLifetimeMs = 1000;
const listingsKept = 128;

const listingSchema = z.array(z.object({ name: z.string(), flags: z.int() }));

export function darwinPlaceholderTest(run: SystemCommand): PlaceholderTest {
  return (path, info) => {
    if (!info.isFile() && !info.isDirectory()) return false;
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
    if (!info.isFile() && !info.isDirectory()) return false;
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
