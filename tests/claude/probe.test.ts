import { test } from "vitest";
import { probe } from "./probe.ts";
test("term", async () => {
  const { log, model, turn } = await probe("term");
  model.script("Wait", [{ calls: [{ name: "Bash", args: { command: "sleep 7777" } }] }, { text: "I have waited." }]);
  for (const how of ["term", "interrupt", "hang"]) {
    if (how === "hang") model.script("Wait", [{ text: "Hm", ending: "hangs" }]);
    let t0 = 0;
    const args = ["--permission-mode=bypassPermissions", "--dangerously-skip-permissions"];
    await turn(`--session-id=${crypto.randomUUID()}`, "Wait", { args, env: { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: "1", IS_SANDBOX: "1" }, endMs: 0, onValue: (v, p, say) => {
      if (t0 || v.type !== "assistant" && !(how === "hang" && v.event?.type === "content_block_delta")) { if (t0) log(how, Date.now() - t0, v.type, v.subtype ?? ""); return; }
      setTimeout(() => {
        t0 = Date.now();
        if (how === "interrupt") say({ type: "control_request", request_id: "stop", request: { subtype: "interrupt" } });
        else p.child.kill("SIGTERM");
        p.exited.then(() => log(how, "EXITED", Date.now() - t0));
        p.ended.then(() => log(how, "ENDED", Date.now() - t0));
      }, 500);
    } });
  }
  await model.close();
}, 30_000);
