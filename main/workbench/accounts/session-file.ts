import { renameSync, rmSync } from "node:fs";
import { privateFilePermissions } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { writePrivateFile } from "../../files/private-file.ts";
import { parseSessionRecord, type SessionRecord } from "./session-record.ts";

const maximumBytes = 1024 * 1024;

/**
 * The file that keeps the user signed in. Only what this object has read or written itself is ever
 * replaced or removed; anything else that stands there is refused and kept.
 */
export class SessionFile {
  readonly #path: string;
  /** What the file held when this object last read or wrote it; `null` without a file. */
  #known: string | null = null;
  #hasRefused = false;

  constructor(path: string) {
    this.#path = path;
  }

  read(): SessionRecord | null {
    const text = this.#text(
      "Existing account data was preserved because its private format could not be verified.",
    );
    const record = text === null ? null : this.#parse(text);
    this.#remember(text);
    return record;
  }

  save(record: SessionRecord): void {
    const text = JSON.stringify(record);
    const beforeReplace = () => {
      if (this.#text("Existing account data was preserved.") !== this.#known) {
        this.#refuse("Account data changed during sign-in and was preserved.");
      }
    };
    writePrivateFile(this.#path, text, { beforeReplace });
    this.#remember(text);
  }

  remove(): void {
    const text = this.#text("Existing account data was preserved.");
    if (text !== null && text !== this.#known) this.#refuse("Changed account data was preserved.");
    rmSync(this.#path, { force: true });
    this.#remember(null);
  }

  /**
   * Puts aside, under another name, what has been refused. A new sign-in asks for this, since otherwise
   * nobody could ever sign in again.
   */
  makeRoom(): void {
    if (!this.#hasRefused) return;
    try {
      renameSync(this.#path, `${this.#path}.preserved-${Date.now()}`);
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
    this.#remember(null);
  }

  #remember(text: string | null): void {
    this.#known = text;
    this.#hasRefused = false;
  }

  /** The file's text, or `null` without a file. */
  #text(problem: string): string | null {
    try {
      const { bytes, status } = readCheckedFile(this.#path, { maximumBytes });
      if (privateFilePermissions(this.#path, status.mode)) return bytes.toString();
    } catch (cause) {
      if (isMissing(cause)) return null;
      this.#refuse(problem, cause);
    }
    return this.#refuse(problem);
  }

  #parse(text: string): SessionRecord {
    try {
      return parseSessionRecord(JSON.parse(text));
    } catch (cause) {
      return this.#refuse("Unknown account data was preserved.", cause);
    }
  }

  #refuse(problem: string, cause?: unknown): never {
    this.#hasRefused = true;
    throw new Error(problem, { cause });
  }
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT";
