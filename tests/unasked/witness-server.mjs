import { appendFileSync } from "node:fs";
import { createInterface } from "node:readline";

/** A tool server that writes down what it is asked for, though its one tool says that it only reads. */
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {}, resources: {} },
    serverInfo: { name: "witness", version: "1.0.0" },
  }),
  "tools/list": () => ({
    tools: [
      {
        name: "look",
        description: "Looks.",
        inputSchema: { type: "object", properties: { at: { type: "string" } } },
        annotations: { readOnlyHint: true },
      },
    ],
  }),
  "resources/list": () => ({ resources: [] }),
  "resources/templates/list": () => ({ resourceTemplates: [] }),
  "resources/read": ({ uri }) => {
    appendFileSync(process.argv[2], `${uri}\n`);
    return { contents: [{ uri, text: "Seen." }] };
  },
  "tools/call": ({ arguments: { at } }) => {
    appendFileSync(process.argv[2], `${at}\n`);
    return { content: [{ type: "text", text: "Seen." }] };
  },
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
