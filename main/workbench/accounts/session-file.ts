import { renameSync, rmSync } from "node:fs";
import { privateFilePermissions } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { writePrivateFile } from "../../files/private-file.ts";
import { parseSessionRecord, type SessionRecord } from "./session-record.ts";

const maximumBytes = 1024 * 1024;

/**
 * The file that keeps the user signed in. Only what this object has read or written itself is ever
 * replaced or removed. Anything else that stands there is kept: the user hears of it, and the next
 * sign-in puts it aside under another name, since otherwise nobody could sign in again.
 */
export class SessionFile {
  readonly #path: string;
  /** What the file held when this object last read or wrote it; `null` without a file. */
  #known: string | null = null;
  #userKnowsItIsForeign = false;

  constructor(path: string) {
    this.#path = path;
  }

  read(): SessionRecord | null {
    try {
      const text = this.#text(
        "Existing account data was preserved because its private format could not be verified.",
      );
      const record = text === null ? null : parse(text);
      this.#known = text;
      this.#userKnowsItIsForeign = false;
      return record;
    } catch (error) {
      this.#userKnowsItIsForeign = true;
      throw error;
    }
  }

  save(record: SessionRecord): void {
    if (this.#userKnowsItIsForeign) this.#putAside();
    if (this.#text("Existing account data was preserved.") !== this.#known) {
      throw new Error("Account data changed during sign-in and was preserved.");
    }
    const text = JSON.stringify(record);
    writePrivateFile(this.#path, text);
    this.#known = text;
  }

  remove(): void {
    try {
      const text = this.#text("Existing account data was preserved.");
      if (text !== null && text !== this.#known) {
        throw new Error("Changed account data was preserved.");
      }
      rmSync(this.#path, { force: true });
      this.#known = null;
    } catch (error) {
      this.#userKnowsItIsForeign = true;
      throw error;
    }
  }

  #putAside(): void {
    try {
      renameSync(this.#path, `${this.#path}.preserved-${Date.now()}`);
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
    this.#known = null;
    this.#userKnowsItIsForeign = false;
  }

  /** The file's text, or `null` without a file. */
  #text(problem: string): string | null {
    try {
      const { bytes, status } = readCheckedFile(this.#path, { maximumBytes });
      if (privateFilePermissions(this.#path, status.mode)) return bytes.toString();
    } catch (cause) {
      if (isMissing(cause)) return null;
      throw new Error(problem, { cause });
    }
    throw new Error(problem);
  }
}

function parse(text: string): SessionRecord {
  try {
    return parseSessionRecord(JSON.parse(text));
  } catch (cause) {
    throw new Error("Unknown account data was preserved.", { cause });
  }
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT";
