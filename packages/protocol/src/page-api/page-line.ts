/** What the page's object is built on: a page's end of the line to the main process. */
export interface PageLine {
  /** Rejects with an `Error` that has the message of what the handler threw. */
  call(channel: string, args: readonly unknown[]): Promise<unknown>;
  post(channel: string, args: readonly unknown[]): void;
  /** The page stands still until the main process has answered. */
  callBlocking(channel: string, args: readonly unknown[]): unknown;
  /** Every call adds a listener; the returned function removes exactly that one. */
  subscribe(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** The local path of a `File`; an empty text if it has none. */
  pathForFile(file: object): string;

  /** What the main process gave the window on its way. */
  readonly arguments: readonly string[];
  /** As Node writes them: "linux", "darwin", "win32". */
  readonly platform: string;
}
