import { execSync } from "node:child_process";
import { appendFileSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "vitest";
import { claudeWorkbench } from "./claude-workbench.ts";
const log = (...a: unknown[]) => appendFileSync("/tmp/claude-work/stress.txt", a.map((x) => typeof x === "string" ? x : JSON.stringify(x)).join(" ") + "\n");
test("stress", async () => {
  writeFileSync("/tmp/claude-work/stress.txt", "");
  const claude = await claudeWorkbench();
  const { maker: model } = claude;
  model.script("Work", [{ text: "A", calls: [{ name: "Bash", args: { command: "sleep 66666" } }] }, { text: "B" }]);
  const chats = [1, 2, 3].map(() => claude.chat({ model: "claude-sonnet-5-5", permission: "full" }));
  await Promise.all(chats.map(async ({ id }, c) => {
    for (let i = 0; i < 8; i++) {
      const end = claude.ending(id);
      const sent = claude.workbench.turns.send(id, { text: "Work" }).then(() => "sent", (e) => `ERR ${e}`);
      const wait = Math.random() * 3000;
      await new Promise((r) => setTimeout(r, wait));
      const t0 = Date.now();
      await claude.workbench.steering.interrupt(id);
      const t = Date.now() - t0;
      log(c, i, Math.round(wait), "stop", t, await sent, (await end).status, (await end).error ?? "");
    }
    log(c, "then", (await claude.take(id, "Hello")).status);
  }));
  log("LEFT", execSync("ps -eo args | grep -E '^sleep 66666' || true").toString(), readdirSync(join(claude.home, "native/config")), claude.problems.map(String));
}, 120000);
