import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { CodexRpc } from "../../main/workbench/codex/app-server-connection.ts";
import { realCodex } from "../real-codex.ts";

test("the real Codex tool starts in a home of its own and lists its models without an account", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-codex-home-"));
  const rpc = new CodexRpc();
  try {
    const { executable } = await realCodex();
    await rpc.start({ bin: executable, codexHome: home, token: "", cwd: home });
    const { data } = (await rpc.request("model/list")) as { data: { id: string }[] };
    expect(data.length).toBeGreaterThan(0);
    expect(await rpc.request("account/read")).toMatchObject({ account: null });
  } finally {
    await rpc.stop();
    rmSync(home, { recursive: true });
  }
});
