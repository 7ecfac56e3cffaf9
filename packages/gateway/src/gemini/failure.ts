import { isRecord } from "@zundra/protocol/values";

interface FailureDetails {
  /** The service's own word, such as "RESOURCE_EXHAUSTED". */
  code?: string | undefined;
  /** When it may be asked again. */
  retryAfterMs?: number | undefined;
}

/** The code of a failure that never got to the service. */
export const unreachable = "UNREACHABLE";

/** The Gemini API refused, or couldn't be reached. Status 402: no credit is left; 429: a limit. */
export class InteractionsError extends Error {
  override name = "InteractionsError";
  readonly status: number;
  readonly code: string | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(
    status: number,
    message: string,
    details: FailureDetails = {},
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.status = status;
    this.code = details.code;
    this.retryAfterMs = details.retryAfterMs;
  }
}

const maximumBodyBytes = 131_072;
const maximumMessage = 2_000;
const unexplained = "The Gemini API refused the request.";

/** What an answer without success says. Pages of proxies are never passed on, nor is the key. */
export async function readFailure(response: Response, key: string): Promise<InteractionsError> {
  const body = await readStart(response).catch(() => undefined);
  const failure = failureOf(body, response.status);
  const message = key ? failure.message.replaceAll(key, "[redacted]") : failure.message;
  return new InteractionsError(failure.status, message.slice(0, maximumMessage), {
    code: failure.code,
    retryAfterMs: seconds(response.headers.get("retry-after")) ?? failure.retryAfterMs,
  });
}

/** An error as the API writes it, in an answer of its own or in the middle of a stream. */
export function failureOf(body: unknown, status: number): InteractionsError {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {};
  const message = typeof error.message === "string" && error.message ? error.message : unexplained;
  const details = Array.isArray(error.details) ? error.details.filter(isRecord) : [];
  const named = details.find(({ reason }) => typeof reason === "string")?.reason;
  return new InteractionsError(typeof error.code === "number" ? error.code : status, message, {
    code: typeof named === "string" ? named : (word(error.status) ?? word(error.code)),
    retryAfterMs: isDailyLimit(details) ? undefined : retryDelay(details),
  });
}

const word = (value: unknown) => (typeof value === "string" ? value : undefined);

/** The delay that comes with a daily limit is short all the same, and waiting for it is no use. */
function isDailyLimit(details: readonly Record<string, unknown>[]): boolean {
  return details.some(({ violations }) => /PerDay/i.test(JSON.stringify(violations ?? "")));
}

function retryDelay(details: readonly Record<string, unknown>[]): number | undefined {
  const delay = details
    .map(({ retryDelay }) => retryDelay)
    .find((value) => typeof value === "string");
  return seconds(/^([\d.]+)s$/.exec(delay ?? "")?.[1]);
}

function seconds(text: string | null | undefined): number | undefined {
  const value = Number(text || NaN);
  return value >= 0 ? Math.ceil(value * 1_000) : undefined;
}

async function readStart(response: Response): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    length += chunk.length;
    if (length > maximumBodyBytes) return undefined;
    chunks.push(chunk);
  }
  const body: unknown = JSON.parse(Buffer.concat(chunks).toString());
  // A streamed request is refused with a list of one.
  return Array.isArray(body) ? body[0] : body;
}
