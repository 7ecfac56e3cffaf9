import { lstatSync, realpathSync } from "node:fs";
import { type FileProblem, readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";

const maximumBytes = 16 * 1024 * 1024;

const messages = {
  unusable: "Saved workspace state needs attention. Its original file was preserved.",
  tooLarge: "Saved workspace state exceeds the supported size. The original file was preserved.",
  notRegular: "Saved workspace state is not a regular file.",
  changed: "Saved workspace state changed outside this window. Reopen Zundra before saving.",
};

/**
 * One JSON document in one file of the owner's. Only a file that this object has read and accepted,
 * or written, is ever replaced; anything else that stands in its place stays as it is.
 */
export class PrivateState<Document> {
  readonly path: string;
  readonly #validate: (value: unknown) => Document;
  readonly #empty: () => Document;
  /** What the file held when this object last read or wrote it. */
  #known: string | undefined;

  /** `validate` gives the document to keep, or throws. `empty` makes the one used without a file. */
  constructor(path: string, validate: (value: unknown) => Document, empty: () => Document) {
    this.path = path;
    this.#validate = validate;
    this.#empty = empty;
  }

  read(): Document {
    if (!this.#exists()) return this.#empty();
    const text = this.#readText((problem) =>
      problem === "too large" ? messages.tooLarge : messages.unusable,
    );
    const document = this.#validate(JSON.parse(text));
    this.#known = text;
    return document;
  }

  write(value: Document): void {
    const text = JSON.stringify(this.#validate(value));
    if (Buffer.byteLength(text) > maximumBytes) throw new Error(messages.tooLarge);
    makeParentFolders(this.path);
    replaceFile(this.path, text, { beforeReplace: () => this.#checkUnchanged() });
    this.#known = text;
  }

  #checkUnchanged(): void {
    if (!this.#exists()) return;
    const text = this.#readText((problem) =>
      problem === "not a regular file" ? messages.notRegular : messages.changed,
    );
    if (text !== this.#known) throw new Error(messages.changed);
  }

  #exists(): boolean {
    return lstatSync(this.path, { throwIfNoEntry: false }) !== undefined;
  }

  #readText(explain: (problem: FileProblem) => string): string {
    try {
      return readCheckedFile(realpathSync(this.path), { maximumBytes }).bytes.toString();
    } catch (error) {
      if (!(error instanceof UnsafeFileError)) throw error;
      throw new Error(explain(error.problem), { cause: error });
    }
  }
}
