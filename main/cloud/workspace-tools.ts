import { MediaInputError } from "@zundra/gateway/media-input-error";
import { type ByteRange, readMediaByteRanges } from "@zundra/gateway/media-ranges";
import { isRecord } from "@zundra/protocol/values";
import { readAtMost } from "../network/read-at-most.ts";
import { isTurnGrant, type TurnGrant } from "./turn-grants.ts";

/** A file that an agent has made. */
export interface MadeFile {
  relPath: string;
  mimeType: string;
  dataB64: string;
}

interface Order {
  id: string;
  method: string;
  params?: object;
  signal: AbortSignal;
}

interface Answer {
  result?: unknown;
  error?: { code?: unknown };
}

const largestFrame = 2 * 1024 * 1024;
const invalidFrame = () => new MediaInputError("Invalid cloud media frame.");
const noSuchMethod = -32601;

/** The files and tools of a project that lies in the cloud, while a turn works on it here. */
export class CloudWorkspaceTools {
  readonly #grant: TurnGrant;

  /** Fails for a grant that leads elsewhere; nothing is sent there. */
  constructor(grant: TurnGrant | undefined, origin: string) {
    if (!isTurnGrant("workspace", grant, origin)) throw new Error("invalid_cloud_workspace_grant");
    this.#grant = grant;
  }

  readonly readPath = (path: string, signal: AbortSignal): Promise<{ bytes: Buffer }> =>
    readMediaByteRanges((offset, length, version) => {
      const params = { path, offset, length, ...(version !== undefined && { version }) };
      return this.#readFrame({
        id: `media-${offset}`,
        method: "zundra/read-media",
        params,
        signal,
      });
    }, signal);

  /** Settles once the file is there. */
  async publish(file: MadeFile, signal: AbortSignal): Promise<void> {
    const failed = "subscription_artifact_upload_failed";
    const order = { id: "publish", method: "zundra/publish-artifact", params: file, signal };
    const { result } = await this.#ask(order, () => failed);
    const isThere = isRecord(result) && result.published === true;
    if (!isThere || result.relPath !== file.relPath) throw new Error(failed);
  }

  /** What the user has chosen for tools; nothing where the service knows no such choice. */
  async preferences(signal: AbortSignal): Promise<Record<string, unknown> | undefined> {
    const failed = "cloud_tool_preferences_unavailable";
    const order = { id: "preferences", method: "zundra/media-preferences", signal };
    const { result, error } = await this.#ask(order, () => failed);
    if (error?.code === noSuchMethod) return undefined;
    if (error || !isRecord(result)) throw new Error(failed);
    return result;
  }

  /** One of the tools that the cloud has for all of its chats. */
  async callBuiltin(name: string, args: object, signal: AbortSignal): Promise<unknown> {
    const params = { name, arguments: args };
    const order = { id: "builtin", method: "zundra/builtin-tool", params, signal };
    const answer = await this.#ask(order, (status) => `cloud_workspace_tool_http_${status}`);
    if (answer.error) throw new Error("cloud_workspace_tool_unavailable");
    return answer.result;
  }

  /** One of the tools for the project's own files and commands. */
  async call(name: string, args: object, id: string, signal: AbortSignal): Promise<unknown> {
    const order = { id, method: "tools/call", params: { name, arguments: args }, signal };
    const answer = await this.#ask(order, (status) => `workspace_tool_http_${status}`);
    if (answer.error) throw new Error("workspace_tool_failed");
    return answer.result;
  }

  async #readFrame(order: Order): Promise<ByteRange> {
    const refused = "The authorized cloud file is unavailable for this turn.";
    const response = await this.#send(order);
    if (!response.ok) {
      await response.body?.cancel();
      throw new MediaInputError(refused);
    }
    if (!response.body || Number(response.headers.get("content-length")) > largestFrame) {
      await response.body?.cancel();
      throw invalidFrame();
    }
    const bytes = await readAtMost(response, largestFrame);
    if (!bytes) throw invalidFrame();
    const { result, error } = JSON.parse(bytes.toString()) as Answer;
    if (error) throw new MediaInputError(refused);
    return result as ByteRange;
  }

  async #ask(order: Order, failure: (status: number) => string): Promise<Answer> {
    const response = await this.#send(order);
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(failure(response.status));
    }
    const answer: unknown = await response.json();
    return isRecord(answer) ? answer : {};
  }

  #send({ signal, ...order }: Order): Promise<Response> {
    const { url, token } = this.#grant;
    return fetch(url, {
      method: "POST",
      redirect: "error",
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: JSON.stringify({ jsonrpc: "2.0", ...order }),
      signal,
    });
  }
}
