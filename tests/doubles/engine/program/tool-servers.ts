import { type ChildProcess, spawn } from "node:child_process";
import { request } from "node:https";
import { createInterface } from "node:readline";
import { rootCertificates } from "node:tls";
import type { ServerRecord } from "./expectations.ts";
import { note } from "./record.ts";
import type { Setting } from "./setting.ts";
import { isObject } from "./strict-schema.ts";
import type { ToolResult } from "./tools.ts";
import type { OfferedTool } from "./tree.ts";

type Fields = Record<string, unknown>;

/** One way to a tool server. */
interface Line {
  call: (method: string, params: Fields) => Promise<Fields>;
  notify: (method: string) => Promise<void> | void;
  close: () => void;
}

/** The tool servers of the session. Their tools stand beside the engine's own. */
export class ToolServers {
  readonly #setting: Setting;
  readonly #lines: Line[] = [];

  constructor(setting: Setting) {
    this.#setting = setting;
  }

  /** One that doesn't answer is left out, and the others are used. */
  async start(servers: ServerRecord[]): Promise<[string, OfferedTool][]> {
    const offers = servers.map(async (server) => {
      const line = server.type ? overHttp(server, this.#setting.certificates) : overStdio(server);
      this.#lines.push(line);
      try {
        return await this.#offer(server.name, line);
      } catch (error) {
        note("tool-server", { name: server.name, failed: String(error) });
        return [];
      }
    });
    return (await Promise.all(offers)).flat();
  }

  close(): void {
    for (const line of this.#lines.splice(0)) line.close();
  }

  async #offer(server: string, line: Line): Promise<[string, OfferedTool][]> {
    await line.call("initialize", {
      protocolVersion: "2025-06-18",
      capabilities: {},
      clientInfo: { name: "agy", version: this.#setting.version },
    });
    await line.notify("notifications/initialized");
    const { tools } = (await line.call("tools/list", {})) as { tools: Fields[] };
    const { toolSeparator: separator } = this.#setting;
    note("tool-server", { name: server, tools: tools.map(({ name }) => name) });
    return tools.map((tool) => [
      `mcp${separator}${server}${separator}${String(tool.name)}`,
      {
        kind: "other",
        description: String(tool.description ?? tool.name),
        parameters: [],
        schema: tool.inputSchema as object,
        server: { name: server, tool: String(tool.name) },
        run: async (args) =>
          resultOf(await line.call("tools/call", { name: tool.name, arguments: args })),
      },
    ]);
  }
}

interface Block {
  type: string;
  text?: string;
}

function resultOf({ content, structuredContent, isError }: Fields): ToolResult {
  const blocks = (content ?? []) as Block[];
  const text = blocks.map((block) => block.text ?? `[${block.type}]`).join("\n");
  if (isError) throw new Error(text || "The tool failed.");
  return {
    output: structuredContent ?? text,
    content: blocks.map((block) => ({ type: "content", content: block })),
  };
}

function message(method: string, params?: Fields, id?: number): string {
  return JSON.stringify({ jsonrpc: "2.0", ...(id && { id }), method, ...(params && { params }) });
}

/** The result in an answer, or the reason why there is none. */
function settled(answer: Fields): Fields {
  if (isObject(answer.result)) return answer.result;
  throw new Error(isObject(answer.error) ? String(answer.error.message) : "No result");
}

function overStdio({ command, args = [], env = [] }: ServerRecord): Line {
  const own = Object.fromEntries(env.map(({ name, value }) => [name, value]));
  const child: ChildProcess = spawn(command!, args, {
    env: { ...process.env, ...own },
    stdio: ["pipe", "pipe", "ignore"],
  });
  const waiting = new Map<unknown, (answer: Fields) => void>();
  const end = () => {
    for (const answer of waiting.values()) answer({ error: { message: "The server has ended." } });
    waiting.clear();
  };
  child.on("error", end).on("close", end);
  child.stdin!.on("error", () => {});
  createInterface({ input: child.stdout! }).on("line", (line) => {
    const answer = JSON.parse(line) as Fields;
    if (answer.method) return;
    waiting.get(answer.id)?.(answer);
    waiting.delete(answer.id);
  });
  let asked = 0;
  return {
    call: async (method, params) => {
      asked += 1;
      const id = asked;
      const answer = new Promise<Fields>((resolve) => waiting.set(id, resolve));
      child.stdin!.write(`${message(method, params, id)}\n`);
      return settled(await answer);
    },
    notify: (method) => void child.stdin!.write(`${message(method)}\n`),
    close: () => child.kill("SIGKILL"),
  };
}

function overHttp({ url, headers = [] }: ServerRecord, certificates: string[]): Line {
  const own = Object.fromEntries(headers.map(({ name, value }) => [name, value]));
  let session: string | undefined;
  let asked = 0;
  const post = (body: string) =>
    new Promise<string>((resolve, reject) => {
      const options = {
        method: "POST",
        ca: [...rootCertificates, ...certificates],
        agent: false,
        headers: {
          ...own,
          "content-type": "application/json",
          accept: "application/json, text/event-stream",
          ...(session && { "mcp-session-id": session }),
        },
      };
      const call = request(url!, options, (response) => {
        session ??= response.headers["mcp-session-id"] as string | undefined;
        let text = "";
        response.setEncoding("utf8").on("data", (chunk: string) => (text += chunk));
        response.on("error", reject).on("end", () => resolve(text));
      });
      call.on("error", reject).end(body);
    });
  return {
    call: async (method, params) => {
      asked += 1;
      const id = asked;
      const text = await post(message(method, params, id));
      // One object, or a stream with news before it.
      const events = text.split(/\r?\n/).flatMap((line) => /^data: ?(\{.*)/.exec(line)?.[1] ?? []);
      const answers = (events.length > 0 ? events : [text]).map((one) => JSON.parse(one) as Fields);
      return settled(answers.find((answer) => answer.id === id) ?? {});
    },
    notify: async (method) => {
      await post(message(method));
    },
    close: () => {},
  };
}
