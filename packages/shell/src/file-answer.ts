/**
 * "data": the file itself, written as an address. "blob": a short name for it, under which the
 * browser keeps it until the page revokes it; only so a long film plays at once.
 */
export type FileAddress = "data" | "blob";

/**
 * A file in what a handler answers: the answer itself, or a field of the answered record. The page
 * gets its address there. The browser reads the file itself, and the page's end makes the address: as
 * part of an answer's text each megabyte would hold the main process for a while.
 */
export class FileAnswer {
  readonly file: Uint8Array;
  /** Such as "image/png". */
  readonly type: string;
  readonly address: FileAddress;

  constructor(file: Uint8Array, type: string, address: FileAddress = "data") {
    this.file = file;
    this.type = type;
    this.address = address;
  }
}
