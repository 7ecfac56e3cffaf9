import { onTestFinished } from "vitest";
import { CodexRpc } from "../../main/workbench/codex/app-server-connection.ts";
import { realCodex } from "../real-codex.ts";
import { codexHome } from "./codex-home.ts";

export interface Item {
  type: string;
  [more: string]: unknown;
}

interface CodexTurn {
  status: string;
  error: { message: string } | null;
  items: Item[];
}

/** The real Codex in a folder, with a home of its own that outlasts each start. */
export async function openCodex(address: string, cwd: string) {
  const { executable } = await realCodex();
  const home = await codexHome(address);
  const rights = { cwd, approvalPolicy: "never", sandbox: "danger-full-access" };
  let threadId: string | undefined;

  /** Starts the tool for some turns of one thread. */
  return async (...prompts: string[]): Promise<CodexTurn[]> => {
    const rpc = new CodexRpc();
    onTestFinished(() => rpc.stop());
    // Its shells read no settings of whoever runs the test.
    const extraEnv = { HOME: home };
    await rpc.start({ bin: executable, codexHome: home, token: "token", cwd, extraEnv });
    const begun = threadId
      ? await rpc.request("thread/resume", { threadId, ...rights })
      : await rpc.request("thread/start", rights);
    threadId = (begun as { thread: { id: string } }).thread.id;
    const turns: CodexTurn[] = [];
    for (const prompt of prompts) turns.push(await takeTurn(rpc, threadId, prompt));
    await rpc.stop();
    return turns;
  };
}

function takeTurn(rpc: CodexRpc, threadId: string, prompt: string): Promise<CodexTurn> {
  return new Promise((resolve, reject) => {
    const items: Item[] = [];
    const listen = ({ method, params }: { method?: string; params?: Record<string, unknown> }) => {
      if (method === "item/completed") items.push(params!.item as Item);
      if (method !== "turn/completed") return;
      rpc.off("message", listen);
      resolve({ ...(params!.turn as CodexTurn), items });
    };
    rpc.on("message", listen);
    rpc.request("turn/start", { threadId, input: [{ type: "text", text: prompt }] }).catch(reject);
  });
}
