import { execFileSync } from "node:child_process";

/** The variables that the desktop gives to every app that is started from now on. */
export interface LaunchEnvironment {
  get(name: string): string | null;
  /** Null takes it away. */
  set(name: string, value: string | null): void;
}

/** Only macOS has one that can be changed. */
export const systemLaunchEnvironment: LaunchEnvironment = {
  // A variable that isn't there looks like an empty one.
  get: (name) => launchctl("getenv", name).replace(/\n$/, "") || null,
  set(name, value) {
    if (value === null) launchctl("unsetenv", name);
    else launchctl("setenv", name, value);
  },
};

function launchctl(...args: string[]): string {
  if (process.platform !== "darwin") {
    throw new Error("Apps can’t be told where to look for their server on this system.");
  }
  return execFileSync("/bin/launchctl", args, { encoding: "utf8", timeout: 5000, env: {} });
}
