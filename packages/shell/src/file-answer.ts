/**
 * A file in what a handler answers: the answer itself, or a field of the answered record. The page
 * gets its data address there. The file goes over in pieces, and the page's end writes the address:
 * as part of an answer's text each megabyte would hold the main process for a while.
 */
export class FileAnswer {
  readonly file: Uint8Array;
  /** Such as "image/png". */
  readonly type: string;

  constructor(file: Uint8Array, type: string) {
    this.file = file;
    this.type = type;
  }
}
