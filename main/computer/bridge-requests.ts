import { textOf } from "@zundra/protocol/values";
import { BridgeError } from "../bridge/context.ts";
import type { RequestService } from "../bridge/services.ts";
import type { ComputerUse } from "./computer-use.ts";

/** Lets turns that run elsewhere use this desktop. `changed` hears whenever something begins or ends. */
export function desktopForBridge(use: ComputerUse, changed: () => void): RequestService {
  return async ({ method, chatId, turnId = "", params }, signal) => {
    try {
      if (method === "bridge.computer.answer") {
        return { accepted: await use.resolveHandover(chatId, textOf(params.id), params.decision) };
      }
      if (method === "bridge.computer.end") {
        use.endTurn(chatId, turnId);
        return { ended: true };
      }
      if (method !== "bridge.computer.call") throw new BridgeError("scope");
      changed();
      return await use.call({ chatId, turnId }, textOf(params.name), params.arguments, signal);
    } finally {
      setImmediate(changed);
    }
  };
}
