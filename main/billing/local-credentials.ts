import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { readStateText } from "@zundra/system/json-state";
import { writePrivateFile } from "../files/private-file.ts";

export interface StoredKey {
  key: string | null;
  /** There is a file, but no key could be read from it. */
  unreadable: boolean;
}

/** The user's own Gemini key on the disk. */
export class LocalCredentials {
  readonly #path: string;

  constructor(root: string) {
    this.#path = join(root, "credentials.json");
  }

  read(): StoredKey {
    if (!existsSync(this.#path)) return { key: null, unreadable: false };
    const key = this.#readKey();
    return { key, unreadable: key === null };
  }

  write(key: string): void {
    writePrivateFile(this.#path, JSON.stringify({ version: 1, geminiApiKey: key }));
  }

  clear(): void {
    rmSync(this.#path, { force: true });
  }

  #readKey(): string | null {
    try {
      const stored: unknown = JSON.parse(readStateText(this.#path) ?? "");
      const key = isRecord(stored) ? stored.geminiApiKey : undefined;
      return typeof key === "string" && key !== "" ? key : null;
    } catch {
      return null;
    }
  }
}
