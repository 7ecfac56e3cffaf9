/** The service says no, but nobody made a mistake: clients go by the code. */
export class Refusal extends Error {
  override name = "Refusal";
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
    this.code = code;
  }
}

/** What no client may send. It is refused, and the test that sent it fails. */
export class WrongRequest extends Error {
  override name = "WrongRequest";
  readonly status: number;

  constructor(message: string, status = 400) {
    super(message);
    this.status = status;
  }
}

/** As tests write it: "409 session_busy". */
export function refusalFrom(text: unknown = "500 internal"): Refusal {
  const [status, code = "internal"] = String(text).split(" ");
  return new Refusal(Number(status), code);
}
