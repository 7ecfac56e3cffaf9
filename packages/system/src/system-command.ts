import { spawnSync } from "node:child_process";

export interface SystemCommandLimits {
  timeoutMs?: number;
  maximumBytes?: number;
  /** Variables beside those of this program. */
  variables?: Record<string, string>;
}

export interface SystemCommandResult {
  /** The exit status; `null` when the command did not start, was cut off or ran out of time. */
  status: number | null;
  output: string;
  error?: Error;
}

/** Asks a tool of the operating system and waits for it. Errors that the tool prints are dropped. */
export type SystemCommand = (
  file: string,
  args: readonly string[],
  limits?: SystemCommandLimits,
) => SystemCommandResult;

/**
 * PowerShell 7 tells the programs that it starts where its own modules are, and the PowerShell of Windows,
 * which is another, can't load them.
 */
export function systemToolEnvironment(): NodeJS.ProcessEnv {
  const { PSModulePath: _ofAnother, ...environment } = process.env;
  return environment;
}

export const runSystemCommand: SystemCommand = (file, args, limits = {}) => {
  const { status, stdout, error } = spawnSync(file, args, {
    encoding: "utf8",
    env: { ...systemToolEnvironment(), ...limits.variables },
    stdio: ["ignore", "pipe", "ignore"],
    windowsHide: true,
    ...(limits.timeoutMs !== undefined && { timeout: limits.timeoutMs }),
    ...(limits.maximumBytes !== undefined && { maxBuffer: limits.maximumBytes }),
  });
  return { status: error ? null : status, output: stdout ?? "", ...(error && { error }) };
};
