/** A refusal that the calling agent reads; `status` is that of the like answer over HTTP. */
export class PeerError extends Error {
  override name = "PeerError";
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
    this.code = code;
  }
}
