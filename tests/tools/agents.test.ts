import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { gatewayFunctions } from "../../main/workbench/tools/gateway-functions.ts";
import { claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { webDouble } from "../doubles/web-double.ts";
import { bird } from "./media-files.ts";

const site = "https://birds.example.org/grebe";

const options = {
  toolGateway: gatewayFunctions(
    webDouble({ [site]: { body: "<title>Grebe</title><p>It dives 30 m deep.</p>" } }),
  ),
  capabilities: { chartRendering: true, imageGeneration: true },
};

/** How each agent names the program's tools, and who works for it. */
const agents = {
  codex: { prefix: "zundra_tools__", open: () => codexWorkbench(options), chat: {} },
  claude: {
    prefix: "mcp__zundra_tools__",
    open: () => claudeWorkbench(options),
    chat: { model: "gemini-4-neon" },
  },
} as const;

const calls = [
  { tool: "web_search", args: { query: "How deep does a grebe dive?" } },
  { tool: "read_url", args: { url: site } },
  { tool: "render_chart", args: { labels: ["a"], datasets: [{ label: "b", data: [1] }] } },
  { tool: "generate_image", args: { prompt: "a grebe in a boat" } },
];

test.each(["codex", "claude"] as const)(
  "%s searches, reads, draws and makes a picture with the program's tools",
  async (name) => {
    const { prefix, open, chat: wanted } = agents[name];
    const bench = await open();
    const { gemini, workbench } = bench;
    const found = { text: "30 m.", sources: [{ url: site, title: "Grebe" }] };
    gemini.script("Search the web and report", [found]);
    const media = [{ mimeType: "image/png", data: bird.toString("base64") }];
    gemini.script("a grebe in a boat", [{ media }]);
    gemini.script("Tell me of grebes", [
      ...calls.map(({ tool, args }) => ({ calls: [{ name: prefix + tool, args }] })),
      { text: "They dive." },
    ]);
    const { id } = bench.chat({ ...wanted, permission: "ask" });
    const taken = bench.take(id, "Tell me of grebes");
    // One yes is enough for the chat, or for the one call, as the agent asks.
    const answering = (async () => {
      for (let asked = 0; asked < (name === "codex" ? 1 : calls.length); asked += 1) {
        const { id: question, params } = await bench.asked();
        expect(params.toolName).toContain(calls[asked]?.tool);
        await workbench.requests.answer(question, { decision: "acceptForSession" });
      }
    })();
    const turn = await taken;
    await answering;

    const items = turn.items.filter(({ type }) => type === "dynamicToolCall");
    expect(items).toMatchObject(
      calls.map(({ tool }) => ({ status: "completed", mediaResult: { tool } })),
    );
    const [search, reading, chart] = items.map(({ mediaResult }) => mediaResult);
    expect(search).toMatchObject({ text: "30 m.", sources: [{ url: site }] });
    expect(reading).toMatchObject({ items: [{ retrievalStatus: "read" }] });
    expect(existsSync((chart as { htmlPath: string }).htmlPath)).toBe(true);
    const picture = turn.items.find(({ type }) => type === "generatedImage");
    expect(existsSync(picture?.path ?? "")).toBe(true);

    // What the tools say reaches the model.
    const told = JSON.stringify(gemini.contentRequests().at(-1)?.contents);
    for (const words of ["It dives 30 m deep.", "rendered and saved to", "Image saved to"]) {
      expect(told).toContain(words);
    }
    expect(told).not.toContain("<!doctype html>");
    expect(bench.problems).toEqual([]);
  },
);
