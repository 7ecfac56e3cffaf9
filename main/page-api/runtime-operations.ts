import type { PrimaryRuntime } from "./primary-runtime.ts";
import type { Handlers } from "./register.ts";

export function runtimeOperations(
  runtime: PrimaryRuntime,
): Handlers<"runtime:status" | "runtime:retry"> {
  return {
    "runtime:status": () => runtime.status,
    "runtime:retry": () => runtime.verifyPrimaryRuntime(),
  };
}
