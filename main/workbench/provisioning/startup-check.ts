import { join } from "node:path";
import { gatewayDistPath } from "@zundra/gateway/home";
import { defaultModelId } from "@zundra/protocol/models";
import { inProbeFolder } from "./probe-folder.ts";

/** How the workbench of a start-up check is set up: nobody's account, nobody's data. */
export interface ProbeWorkbenchOptions {
  root: string;
  codexBin: string;
  templatePath: string;
  useZundraAcp: true;
  getKey: () => null;
  resolveZundraAcpBinary: () => null;
  getCapabilities: () => Record<
    "googleSearch" | "urlContext" | "imageGeneration" | "chartRendering",
    boolean
  >;
}

export interface ProbeWorkbench {
  /** Makes a chat and starts its engine thread. */
  openChat(chat: {
    agent: "zundra";
    model: string;
    permission: "ask";
    scope: "scratch";
  }): Promise<void>;
  /** May be called twice. */
  stop(): Promise<void>;
}

export type MakeProbeWorkbench = (options: ProbeWorkbenchOptions) => Promise<ProbeWorkbench>;

export type StartupCheck = (executable: string, signal: AbortSignal) => Promise<void>;

/** Opens a chat on the executable in a throw-away folder, and so fails when a real one would. */
export const startupCheckWith =
  (makeWorkbench: MakeProbeWorkbench): StartupCheck =>
  async (codexBin, signal) => {
    signal.throwIfAborted();
    await inProbeFolder("zundra-core-startup-", async (root) => {
      const workbench = await makeWorkbench({
        root,
        codexBin,
        templatePath: join(gatewayDistPath, "..", "resources", "codex-model-template.json"),
        useZundraAcp: true,
        getKey: () => null,
        resolveZundraAcpBinary: () => null,
        getCapabilities: () => ({
          googleSearch: false,
          urlContext: false,
          imageGeneration: false,
          chartRendering: false,
        }),
      });
      const stopEarly = () => void workbench.stop().catch(() => {});
      signal.addEventListener("abort", stopEarly, { once: true });
      try {
        signal.throwIfAborted();
        const model = defaultModelId;
        await workbench.openChat({ agent: "zundra", model, permission: "ask", scope: "scratch" });
        signal.throwIfAborted();
      } finally {
        signal.removeEventListener("abort", stopEarly);
        await workbench.stop();
      }
    });
  };
