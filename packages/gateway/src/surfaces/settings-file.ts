import { existsSync, lstatSync, readlinkSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, resolve, sep } from "node:path";
import { readCheckedFile } from "@zundra/system/read-file";
import { isEmpty, type OwnSettings, type SettingsChange } from "./own-settings.ts";
import { ClosedTableError } from "./toml-settings.ts";

/** A settings file of an outside app that can't be changed or given back, and why. */
export class SettingsFileError extends Error {
  override name = "SettingsFileError";

  constructor(path: string, problem: string, cause?: unknown) {
    const home = homedir() + sep;
    const shown = path.startsWith(home) ? `~${sep}${path.slice(home.length)}` : path;
    super(`${shown} ${problem}`, { cause });
  }
}

/** A settings file as text; null where there is none. Fails for what can't be given back unharmed. */
export function readSettings(path: string): string | null {
  try {
    const place = placeOf(path);
    if (!existsSync(place)) return null;
    const { bytes } = readCheckedFile(place, { maximumBytes: 16 * 1024 * 1024 });
    const text = bytes.toString();
    if (Buffer.from(text).equals(bytes)) return text;
  } catch (cause) {
    throw new SettingsFileError(path, "can’t be read, so it was left as it is.", cause);
  }
  throw new SettingsFileError(path, "is no text, so it was left as it is.");
}

/** Many keep such files elsewhere and link to them, maybe before there are any. */
export function placeOf(path: string): string {
  if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return path;
  try {
    return realpathSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return placeOf(resolve(realpathSync(dirname(path)), readlinkSync(path)));
  }
}

/**
 * What `edit` makes of a file, which stays as it is for now. A damaged one is refused. `clean` takes out what
 * an earlier connection has left.
 */
export function changeOf(
  path: string,
  edit: (text: string) => { after: string; own: OwnSettings },
  clean: (text: string) => string = (text) => text,
): SettingsChange {
  const found = readSettings(path);
  try {
    const rest = found === null ? null : clean(found);
    const before = rest !== found && isEmpty(rest!) ? null : rest;
    return { path, found, before, ...edit(before ?? "") };
  } catch (cause) {
    const problem =
      cause instanceof ClosedTableError
        ? `has “${cause.message}” in one line, where nothing can be added, so it was left as it is. Give it a table of its own.`
        : "can’t be added to, so it was left as it is. Look for a mistake in it.";
    throw new SettingsFileError(path, problem, cause);
  }
}

/** A file that nobody but us needs. */
export const ownFile = (path: string, after: string): SettingsChange =>
  changeOf(
    path,
    () => ({ after, own: { form: "file" } }),
    () => "",
  );
