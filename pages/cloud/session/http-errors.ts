/** The workspace service refused something, or failed. */
export declare class WorkspaceHttpError extends Error {
  constructor(status: number, body: unknown);
  readonly status: number;
  readonly code: string | undefined;
  /** The message is written for the user. */
  readonly userFacing: boolean;
}
