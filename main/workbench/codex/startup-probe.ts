import { createOpenAIProviderGateway } from "@zundra/gateway/openai-gateway";
import { InferenceGate } from "../inference-gate.ts";
import type { MakeProbeWorkbench } from "../provisioning/startup-check.ts";
import { CodexEngine } from "./engine.ts";
import { CodexThreads } from "./threads.ts";

/** Starts the tool and a thread as a chat does, and needs no chat for it. */
export const makeProbeWorkbench: MakeProbeWorkbench = async (options) => {
  const { root, codexBin, templatePath, getCapabilities } = options;
  const engine = new CodexEngine({
    line: "zundra",
    root,
    findBinary: async () => codexBin,
    isBusy: () => false,
    copy: "none",
    gateway: {
      gate: new InferenceGate(),
      templatePath,
      create: (localToken) =>
        createOpenAIProviderGateway({ apiKey: () => "", localToken, getCapabilities }),
    },
  });
  const threads = new CodexThreads({ engine });
  return {
    openChat: async ({ model, permission, scope }) => {
      await engine.start();
      await threads.open({
        chatId: "probe",
        cwd: root,
        extraDirs: [],
        model,
        permission,
        scope,
        executionMode: "default",
        readOnly: false,
      });
    },
    stop: () => engine.stop(),
  };
};
