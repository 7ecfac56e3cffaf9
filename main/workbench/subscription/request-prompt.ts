import { ZUNDRA_INLINE_ATTACHMENT_BYTES } from "@zundra/protocol/attachment-types";
import { type HelperFile, placedName } from "./helper-turn.ts";
import type { StagedFile } from "./staged-files.ts";

/** What a request says, as one prompt with files. */
export class RequestPrompt {
  readonly files: HelperFile[] = [];
  readonly #parts: string[] = [];
  readonly #tooLarge: (isInline: boolean) => Error;
  #size = 0;
  #inline = 0;

  constructor(tooLarge: (isInline: boolean) => Error) {
    this.#tooLarge = tooLarge;
  }

  say(text: unknown): void {
    if (typeof text === "string" && text.trim()) this.#parts.push(text.trim());
  }

  /** Content that stands in the request itself, in base64. */
  attach(data: string, kind: "inline" | "media", extension: () => string): void {
    const bytes = Buffer.from(data, "base64");
    this.#count(bytes.length, true);
    const name = `${kind}-${this.#inline}${extension()}`;
    this.#inline += 1;
    this.#add({ name, bytes });
  }

  attachStaged({ name, sourcePath, size }: StagedFile): void {
    this.#count(size, false);
    this.#add({ name, sourcePath });
  }

  askForJson(instruction: string, schema: unknown): void {
    this.#parts.push(
      schema ? `${instruction}\nJSON Schema:\n${JSON.stringify(schema)}` : instruction,
    );
  }

  textOr(otherwise: string): string {
    return this.#parts.join("\n\n") || otherwise;
  }

  #count(size: number, isInline: boolean): void {
    this.#size += size;
    if (this.#size > ZUNDRA_INLINE_ATTACHMENT_BYTES) throw this.#tooLarge(isInline);
  }

  #add(file: HelperFile): void {
    this.#parts.push(`[Attached file: ${placedName(file.name, this.files.length)}]`);
    this.files.push(file);
  }
}
