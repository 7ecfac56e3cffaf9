import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import type { Chat } from "../chats/chat.ts";
import { sha256 } from "../files/blob-store.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";

const text = z.string();
const rpc = { jsonrpc: z.literal("2.0"), id: z.optional(z.union([text, z.number()])) };
const named = z.strictObject({ name: text, arguments: z.record(text, z.unknown()) });
const count = z.int().check(z.gte(0));
const request = z.discriminatedUnion("method", [
  z.strictObject({ ...rpc, method: z.literal("tools/call"), params: named }),
  z.strictObject({ ...rpc, method: z.literal("zundra/builtin-tool"), params: named }),
  z.strictObject({
    ...rpc,
    method: z.literal("zundra/read-media"),
    params: z.strictObject({ path: text, offset: count, length: count, version: z.optional(text) }),
  }),
  z.strictObject({
    ...rpc,
    method: z.literal("zundra/publish-artifact"),
    params: z.strictObject({ relPath: text, mimeType: text, dataB64: text }),
  }),
  z.strictObject({
    ...rpc,
    method: z.enum([
      "zundra/media-preferences",
      "initialize",
      "notifications/initialized",
      "tools/list",
    ]),
    params: z.optional(z.record(text, z.unknown())),
  }),
]);
type Request = z.infer<typeof request>;

export const projectToolNames = [
  "read_file",
  "list_files",
  "search_project",
  "write_file",
  "edit_file",
  "run_command",
  "manage_command",
];

const said = (content: string) => ({ content: [{ type: "text", text: content }] });

/** The tools that a device's agent has for a folder in the cloud. */
export const workspaceToolRoutes = [
  route("GET /internal/sandbox/workspace-tools", { grant: "sandbox/workspace-tools" }, () => {
    throw new Refusal(405, "method_not_allowed");
  }),
  route(
    "POST /internal/sandbox/workspace-tools",
    { body: request, grant: "sandbox/workspace-tools" },
    ({ account, chat, body }) => {
      const { id, jsonrpc } = body;
      if (id === undefined) return undefined;
      const result = answer(account, chat!, body);
      const error = { code: -32601, message: "There is none." };
      return { jsonrpc, id, ...(result === undefined ? { error } : { result }) };
    },
  ),
];

function answer(account: Account, { files }: Chat, { method, params }: Request): unknown {
  switch (method) {
    case "initialize":
      return {
        protocolVersion: params?.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: "workspace", version: "1" },
      };
    case "tools/list":
      return { tools: projectToolNames.map((name) => ({ name, inputSchema: { type: "object" } })) };
    case "tools/call":
      return (
        useFile(files, params.name, params.arguments) ??
        account.cloudTool(params.name, params.arguments)
      );
    case "zundra/builtin-tool":
      return account.cloudTool(params.name, params.arguments);
    case "zundra/read-media": {
      const bytes = files.get(params.path);
      if (!bytes) return undefined;
      const { offset, length } = params;
      const data = bytes.subarray(offset, offset + length).toString("base64");
      return { offset, size: bytes.length, version: sha256(bytes), data };
    }
    case "zundra/publish-artifact":
      files.set(params.relPath, Buffer.from(params.dataB64, "base64"));
      return { published: true, relPath: params.relPath };
    default:
      return undefined;
  }
}

/** The simplest tools really work; all others do what the test says. */
function useFile(
  files: Map<string, Buffer>,
  name: string,
  { path, content }: Record<string, unknown>,
) {
  if (name === "list_files") return said([...files.keys()].join("\n"));
  if (name === "read_file") return said(files.get(String(path))?.toString() ?? "No such file.");
  if (name !== "write_file") return undefined;
  files.set(String(path), Buffer.from(String(content)));
  return said("Written.");
}
