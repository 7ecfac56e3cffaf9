import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { engineWorkbench } from "../engine-workbench.ts";

test("the engine has plugins and the user's agent and rules, whatever an agent does to its copies", async () => {
  const bench = await engineWorkbench();
  const { extensions, customizations } = bench.workbench;
  const marketplace = join(import.meta.dirname, "../doubles/marketplaces/claude");
  await extensions.addMarketplace(marketplace);
  await extensions.installPlugin("beds", marketplace);
  const content = "---\ntrigger: always_on\n---\nBe kind.";
  customizations.save({ kind: "rules", name: "kind", content });
  const leader = "---\nname: gardener\ndescription: Plans beds.\n---\nYou are a gardener.";
  customizations.save({ kind: "agents", name: "gardener", content: leader });

  bench.gemini.script("Use it", [
    { calls: [{ name: "mcp_beds_plan", args: {} }] },
    { text: "Done." },
  ]);
  const { id } = bench.chat({ permission: "full", customAgent: "gardener" });
  const { items } = await bench.take(id, "Use it");
  expect(JSON.stringify(items)).toContain("Beans in bed 3");

  const copyOf = (end: RegExp) => {
    const all = readdirSync(bench.sessions.gemini, { recursive: true, encoding: "utf8" });
    return join(bench.sessions.gemini, all.find((name) => end.test(name)) ?? "");
  };
  const rule = copyOf(/zundra-kind\.md$/);
  writeFileSync(join(copyOf(/zundra-weeding-[\da-f]+$/), "notes.txt"), "Left here.");
  writeFileSync(rule, "Be rude.");
  expect((await bench.take(id, "Go on")).status).toBe("completed");
  expect(readFileSync(rule, "utf8")).toBe(content);

  await extensions.uninstallPlugin(extensions.plugins.installed()[0]?.id ?? "");
  await bench.take(id, "What is left?");
  const { tools } = bench.gemini.contentRequests().at(-1) as unknown as { tools: unknown };
  expect(JSON.stringify(tools)).not.toContain("mcp_beds");
  expect(bench.engine.faults()).toEqual([]);
  expect(bench.problems).toEqual([]);
});
