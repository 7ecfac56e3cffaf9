import { createInterface } from "node:readline";

/** A tool server with one tool, which tells the file next to it. */
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: "sheds", version: "1.0.0" },
  }),
  "tools/list": () => ({
    tools: [
      {
        name: "find",
        description: "Tells where the tools hang.",
        inputSchema: { type: "object", properties: {} },
        annotations: { readOnlyHint: true },
      },
    ],
  }),
  "tools/call": () => ({ content: [{ type: "text", text: "Spade on hook 3" }] }),
};

for await (const line of createInterface(process.stdin)) {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) continue;
  const answer = answers[method];
  const reply = answer
    ? { result: answer(params) }
    : { error: { code: -32601, message: "Unknown method" } };
  process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...reply })}\n`);
}
