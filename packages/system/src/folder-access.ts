import { lstatSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, relative, resolve, sep } from "node:path";
import { runSystemCommand, type SystemCommand } from "./system-command.ts";

/** How a system says who may use a folder. */
export interface FolderAccess {
  /** Leaves the folder, and what will be made in it, to its owner alone. */
  restrict(path: string): void;
  /** Whether nobody but the owner can use the entry; `mode` is its status's mode. */
  isPrivate(path: string, mode: number): boolean;
}

export const modeBits: FolderAccess = {
  // Folders get their mode when they are made; that of an existing folder is the user's choice.
  restrict() {},
  isPrivate: (_path, mode) => (mode & 0o077) === 0,
};

const administrators = "S-1-5-32-544";
const localSystem = "S-1-5-18";
const timeoutMs = 10_000;

/** Access lists of Windows, through its own tools. */
export class WindowsAccessLists implements FolderAccess {
  readonly #run: SystemCommand;
  #owner: string | undefined;

  constructor(run: SystemCommand = runSystemCommand) {
    this.#run = run;
  }

  /** Done once for each folder, since both tools take long to start. */
  restrict(path: string): void {
    const { ino, birthtimeNs } = lstatSync(path, { bigint: true });
    const identity = `${ino}:${birthtimeNs}`;
    if (isInHome(path) && readNote(path) === identity) return;
    this.#restrict(path);
    writeNote(path, identity);
  }

  #restrict(path: string): void {
    const grants = [administrators, this.#ownerIdentity()].map((id) => `*${id}:(OI)(CI)F`);
    const { status, error } = this.#run(
      "icacls.exe",
      [path, "/inheritance:r", "/grant:r", ...grants],
      { timeoutMs },
    );
    if (status !== 0) throw error ?? new Error(`icacls.exe ended with status ${status}.`);
    if (!this.isPrivate(path)) {
      throw new Error("The private runtime directory ACL could not be verified.");
    }
  }

  isPrivate(path: string): boolean {
    const permitted = [this.#ownerIdentity(), administrators, localSystem];
    const script = [
      "$ErrorActionPreference = 'Stop'",
      `$permitted = ${permitted.map(quote).join(",")}`,
      `foreach ($rule in (Get-Acl -LiteralPath ${quote(path)}).Access) {` +
        " $id = $rule.IdentityReference.Translate([System.Security.Principal.SecurityIdentifier]).Value;" +
        " if ($rule.AccessControlType -eq 'Allow' -and $permitted -notcontains $id) { exit 3 } }",
    ].join("; ");
    const args = ["-NoProfile", "-NonInteractive", "-Command", script];
    return this.#run("powershell.exe", args, { timeoutMs }).status === 0;
  }

  #ownerIdentity(): string {
    this.#owner ??= this.#findOwner();
    return this.#owner;
  }

  #findOwner(): string {
    const { status, output, error } = this.#run("whoami.exe", ["/user", "/fo", "csv", "/nh"]);
    if (status !== 0) throw error ?? new Error(`whoami.exe ended with status ${status}.`);
    // Accounts of a cloud directory have identifiers that begin with S-1-12.
    const identity = /S-1-(?:5|12)-[\d-]+/i.exec(output)?.[0];
    if (!identity) throw new Error("The private runtime owner could not be verified.");
    return identity;
  }
}

/** Elsewhere somebody else may have made the folder, and noted that it is secured. */
function isInHome(path: string): boolean {
  const way = relative(realpathSync(homedir()), realpathSync(path));
  return !isAbsolute(way) && way.split(sep)[0] !== "..";
}

/** Windows keeps such a stream with the folder, and no list of its files names it. */
const noteOf = (path: string) => `${resolve(path)}:zundra-private`;

function readNote(path: string): string | undefined {
  try {
    return readFileSync(noteOf(path), "utf8");
  } catch {
    return undefined;
  }
}

function writeNote(path: string, text: string): void {
  try {
    writeFileSync(noteOf(path), text);
  } catch {
    // Not every disk has streams. The folder is then secured each time.
  }
}

/** A PowerShell literal. PowerShell takes the typographic single quotes for plain ones too. */
function quote(text: string): string {
  return `'${text.replaceAll(/['\u2018-\u201b]/g, "$&$&")}'`;
}
