import type { WorkspaceItem } from "@zundra/protocol/tool-finds/workspace-items";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { readAtMost } from "../../../network/read-at-most.ts";
import type { ToolCall } from "../tool-call.ts";

type Fields = Record<string, unknown>;

const maximumBytes = 16 * 1024 * 1024;

/** Something that didn't work, in a sentence for the agent. */
export class WorkspaceError extends Error {
  override name = "WorkspaceError";
}

export interface Arguments {
  title: string;
  content: string;
  rows: unknown;
  query: string;
  fileId: string;
  to: string;
  subject: string;
  startTime: string;
  endTime: string;
  /** Where to go on in a long file. */
  position: number;
}

export const readArguments = (args: Fields): Arguments => ({
  title: trimmedText(args.title),
  content: trimmedText(args.content),
  rows: args.rows,
  query: trimmedText(args.query),
  fileId: trimmedText(args.file_id),
  to: trimmedText(args.to),
  subject: trimmedText(args.subject),
  startTime: trimmedText(args.start_time),
  endTime: trimmedText(args.end_time),
  position: typeof args.position === "number" ? args.position : 0,
});

export interface Action {
  /** What the user must have allowed. */
  scopes: readonly string[];
  run: (
    api: WorkspaceApi,
    args: Arguments,
  ) => Promise<{
    /** As the transcript shows it. */
    item: Omit<WorkspaceItem, "action">;
    words: string;
  }>;
}

const hosts = {
  drive: "https://www.googleapis.com",
  calendar: "https://www.googleapis.com",
  slides: "https://slides.googleapis.com",
  tasks: "https://tasks.googleapis.com",
  gmail: "https://gmail.googleapis.com",
};

export interface WorkspaceRequest {
  json?: Fields;
  body?: { type: string; text: string };
}

/** Speaks to Google's services on the user's own account. */
export class WorkspaceApi {
  readonly #token: string;
  readonly #call: ToolCall;

  constructor(token: string, call: ToolCall) {
    this.#token = token;
    this.#call = call;
  }

  /** Bytes of a file that the agent can take. */
  get readingLength(): number {
    return this.#call.readingLength;
  }

  progress(message: string): void {
    this.#call.progress(message);
  }

  records(value: unknown): Fields[] {
    return Array.isArray(value) ? value.filter(isRecord) : [];
  }

  /** Fails with `refusal`: what Google says may hold anything. */
  async ask(
    service: keyof typeof hosts,
    path: string,
    refusal: string,
    request: WorkspaceRequest = {},
  ): Promise<Fields> {
    const bytes = await this.read(service, path, refusal, request);
    let answer: unknown;
    try {
      answer = JSON.parse(bytes.toString());
    } catch {
      // It says nothing that could be used.
    }
    if (!isRecord(answer)) throw new WorkspaceError(refusal);
    return answer;
  }

  /** The whole answer, if it isn't endless. */
  async read(
    service: keyof typeof hosts,
    path: string,
    refusal: string,
    request: WorkspaceRequest = {},
  ): Promise<Buffer> {
    const response = await this.#send(service, path, refusal, request);
    const bytes = await readAtMost(response, maximumBytes).catch(() => undefined);
    this.#call.checkActive();
    if (!bytes) throw new WorkspaceError(refusal);
    return bytes;
  }

  async #send(
    service: keyof typeof hosts,
    path: string,
    refusal: string,
    { json, body }: WorkspaceRequest,
  ): Promise<Response> {
    const { workspaceAddress } = this.#call.options;
    const content = json ? { type: "application/json", text: JSON.stringify(json) } : body;
    let response;
    try {
      response = await fetch(`${workspaceAddress ?? hosts[service]}${path}`, {
        method: content ? "POST" : "GET",
        signal: this.#call.signal,
        headers: {
          authorization: `Bearer ${this.#token}`,
          ...(content && { "content-type": content.type }),
        },
        ...(content && { body: content.text }),
      });
    } catch (error) {
      this.#call.checkActive();
      throw new WorkspaceError(refusal, { cause: error });
    }
    if (response.ok) return response;
    await response.body?.cancel();
    throw new WorkspaceError(refusal);
  }
}
