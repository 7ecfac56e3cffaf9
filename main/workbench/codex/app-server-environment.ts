import { delimiter, dirname } from "node:path";
import {
  sanitizeChildNetworkEnv,
  type Environment,
  type NetworkEnvSnapshot,
} from "../../network/child-network-env.ts";
import { agentChildEnvironment } from "../agent-environment.ts";
import type { EngineCopy } from "./engine-bundle.ts";

export interface AppServerStart {
  /** The engine's executable. */
  bin: string;
  /** Its private home, which exists. */
  codexHome: string;
  /** "while it runs" if nothing else is said. */
  copy?: EngineCopy | undefined;
  /** What it shows to the local gateway; may be empty. */
  token: string;
  cwd: string;
  /** A folder of programs that it finds before all others. */
  firstPrograms?: string | undefined;
  extraEnv?: Environment;
}

/** Switches that would lead the engine elsewhere. */
const withheld = new Set([
  "CODEX_APP_SERVER_USE_LOCAL_DAEMON",
  "CODEX_APP_SERVER_FORCE_CLI",
  "CODEX_CLI_PATH",
]);

const join = (separator: string, parts: readonly (string | undefined)[]) =>
  parts.filter(Boolean).join(separator);

/** The whole environment of an app-server that is launched from `path`. */
export async function appServerEnvironment(
  path: string,
  { bin, codexHome, token, firstPrograms, extraEnv = {} }: AppServerStart,
): Promise<{ env: Environment; network: NetworkEnvSnapshot }> {
  const system = process.env;
  const env: Environment = {
    ...agentChildEnvironment(extraEnv),
    CODEX_HOME: codexHome,
    ZUNDRA_KEY: token,
    RUST_LOG: "error",
    // Its messages would show where in its code they come from.
    RUST_LIB_BACKTRACE: "0",
    PATH: join(delimiter, [firstPrograms, dirname(path), dirname(bin), system.PATH]),
  };
  for (const name of Object.keys(env)) if (withheld.has(name.toUpperCase())) delete env[name];
  const network = await sanitizeChildNetworkEnv(env);
  const direct = join(",", [
    extraEnv.NO_PROXY ?? system.NO_PROXY,
    extraEnv.no_proxy ?? system.no_proxy,
    "127.0.0.1",
    "localhost",
    "::1",
  ]);
  return { env: { ...env, NO_PROXY: direct, no_proxy: direct }, network };
}
