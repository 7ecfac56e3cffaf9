import { textOf } from "@zundra/protocol/values";
import { BridgeError } from "../context.ts";

const codeForm = /^[a-z0-9_]{1,64}$/;
const noOwnEngine =
  /set up the zundra runtime|zundra runtime.*(?:missing|unavailable|not available)|zundra_runtime_required/is;
const noAgent =
  /claude code runtime|codex.*unavailable|\[zundra:text:runtime\.required|local_native_engine_unavailable/is;

/** The failure as the cloud hears it: it knows codes, and no sentences of this computer. */
export function turnError(failure: unknown, agent: string): BridgeError {
  const message = failure instanceof Error ? failure.message : textOf(failure);
  const isNotSetUp = agent === "zundra" && /set up zundra in settings/i.test(message);
  const code = codeForm.test(message)
    ? message
    : noOwnEngine.test(message) || isNotSetUp
      ? "zundra_runtime_required"
      : noAgent.test(message)
        ? "local_native_engine_unavailable"
        : "desktop_turn_failed";
  return new BridgeError(code, { cause: failure });
}
