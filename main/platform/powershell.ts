import type { SystemCommand, SystemCommandLimits } from "@zundra/system/system-command";

/** Arguments that run a script, stop it at its first error and let it print any letter. */
export function powershellArguments(script: string): string[] {
  const preamble =
    "$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false";
  return ["-NoProfile", "-NonInteractive", "-Command", `${preamble}; ${script}`];
}

/** What a script prints, or nothing when it failed. */
export function askPowershell(
  run: SystemCommand,
  script: string,
  limits: SystemCommandLimits,
): string | undefined {
  const { status, output } = run("powershell.exe", powershellArguments(script), limits);
  return status === 0 ? cleanOutput(output) : undefined;
}

export function cleanOutput(output: string): string {
  return output.replace(/^\uFEFF/, "").trim();
}
