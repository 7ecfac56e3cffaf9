/**
 * What the program's bridge script builds the page's object from.
 *
 * The bridge script runs in the top frame of every page of the program, before any script of the
 * page, as the body of a function whose one parameter is `transport`. In a module of its own that
 * is `declare const transport: PageTransport`. Page code never sees the transport itself, only what
 * the script publishes.
 *
 * Arguments, results and payloads are plain data and arrive as copies. An argument that is absent
 * or undefined stays so.
 */
export interface PageTransport {
  /** Rejects with an `Error` that has the message of what the handler threw. */
  call(channel: string, args: readonly unknown[]): Promise<unknown>;
  /** Sends without waiting; nobody learns of a failure. */
  post(channel: string, args: readonly unknown[]): void;
  /** The page stands still until the main process has answered. Throws as `call` rejects. */
  callBlocking(channel: string, args: readonly unknown[]): unknown;
  /** Every call adds a listener; the returned function removes exactly that one. */
  subscribe(channel: string, listener: (...payload: unknown[]) => void): () => void;
  /** The local path of a dropped, pasted or picked file; an empty text if it has none. */
  pathForFile(file: File): string;
  /**
   * Makes `value` a global of the page that nothing can change: it and all objects and functions
   * in it are frozen.
   */
  publish(name: string, value: object): void;

  /** `pageArguments` of the window. */
  readonly arguments: readonly string[];
  /** As Node writes them: "linux", "darwin", "win32". */
  readonly platform: string;
}
