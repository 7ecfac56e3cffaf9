import type { HandlersOf } from "./handlers.ts";
import type { PrimaryRuntime } from "./primary-runtime.ts";

export function runtimeOperations(runtime: PrimaryRuntime): HandlersOf<"runtime"> {
  return {
    "runtime:status": () => runtime.status,
    "runtime:retry": () => runtime.verifyPrimaryRuntime(),
  };
}
