import { expect, test } from "vitest";
import { claudeWorkbench } from "../claude/claude-workbench.ts";
import { codexWorkbench } from "../codex/codex-workbench.ts";
import { startWebDouble } from "../doubles/web-pages.ts";

const chart = { title: "Rain", labels: ["Mon", "Tue"], datasets: [{ label: "mm", data: [3, 9] }] };
const png = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==";

test.each(["codex", "claude"])("%s calls", async (name) => {
  const web = await startWebDouble({ "/rain": { body: "<title>Rain</title><p>It rained 12 mm.</p>" } });
  const options = { toolGateway: web.gateway, capabilities: { chartRendering: true, imageGeneration: true } };
  const bench = await (name === "codex" ? codexWorkbench({}, options) : claudeWorkbench({ options }));
  const chat = await bench.chat(name === "codex" ? { permission: "edit" } : { permission: "full", model: "gemini-4-neon" });
  const p = name === "codex" ? "zundra_tools__" : "mcp__zundra_tools__";
  bench.gemini.script("Search the web and report", [{ text: "12 mm fell.", sources: [{ url: web.url + "/rain", title: "Rain" }] }]);
  bench.gemini.script("a cloud", [{ media: [{ mimeType: "image/png", data: png }] }]);
  bench.gemini.script("draw it", [
    { calls: [{ name: p + "render_chart", args: chart }] },
    { calls: [{ name: p + "web_search", args: { query: "rain" } }] },
    { calls: [{ name: p + "read_url", args: { url: web.url + "/rain" } }] },
    { calls: [{ name: p + "generate_image", args: { prompt: "a cloud" } }] },
    { text: "Hi" }]);
  const turn = await bench.take(chat.id, "draw it");
  console.log(JSON.stringify(turn.items, (k, v) => typeof v === "string" ? v.slice(0, 300) : v, 1));
  console.log(JSON.stringify(bench.gemini.contentRequests().at(-1)?.contents, (k, v) => typeof v === "string" ? v.slice(0, 700) : v).slice(0, 6000));
  console.log(turn.status, turn.error, bench.problems);
  await web.close();
});
