import { timingSafeEqual } from "node:crypto";
import { killWindowsProcessTree, signalOwnedGroup } from "@zundra/system/process-tree";
import { run as runProgram } from "@zundra/system/run";
import { runSystemCommand, type SystemCommand } from "@zundra/system/system-command";
import {
  type CloudFiles,
  darwinCloudFiles,
  darwinPlaceholderTest,
  noCloudFiles,
  type PlaceholderTest,
  windowsCloudFiles,
  windowsPlaceholderTest,
} from "./cloud-placeholders.ts";

/** Everything in which the main process differs from one system to another. */
export interface DesktopPlatform {
  readonly kind: "darwin" | "win32" | "other";
  /** Whether agents can use the user's Google AI subscription from this computer. */
  readonly localGoogleSubscriptionSupported: boolean;
  readonly loopbackHost: string;
  /** Whether the content of a file or folder lies with a cloud drive. Fails when nobody can tell. */
  isCloudPlaceholder: PlaceholderTest;
  /** The same for whole folders, without holding anything up. */
  cloudFiles: CloudFiles;
  /** Signals the process group that a child of ours leads. */
  signalOwnedGroup: (pid: number, signal: NodeJS.Signals | 0) => true;
  matchesLoopbackToken: (supplied: string, expected: string) => boolean;
  /** Tells a child of ours, and all that it started, to end. One that has ended is no failure. */
  terminateOwnedTree: (pid: number) => Promise<void>;
}

/** Compares tokens in a time that doesn't tell how much of one was right. */
export function matchesLoopbackToken(supplied: string, expected: string): boolean {
  const [a, b] = [Buffer.from(supplied), Buffer.from(expected)];
  return b.length > 0 && a.length === b.length && timingSafeEqual(a, b);
}

/** Agents on Windows have to be tried with a subscription before anybody may use one. */
export function isWin32GoogleSubscriptionQualified(
  environment: Readonly<Record<string, string | undefined>> = process.env,
): boolean {
  return environment.ZUNDRA_WIN32_GOOGLE_SUBSCRIPTION_QUALIFIED === "1";
}

async function terminateOwnedGroup(pid: number): Promise<void> {
  try {
    signalOwnedGroup(pid, "SIGTERM");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ESRCH") throw error;
  }
}

const otherPlatform: DesktopPlatform = {
  kind: "other",
  localGoogleSubscriptionSupported: false,
  loopbackHost: "127.0.0.1",
  isCloudPlaceholder: () => false,
  cloudFiles: noCloudFiles,
  signalOwnedGroup,
  matchesLoopbackToken,
  terminateOwnedTree: terminateOwnedGroup,
};

function darwin(run: SystemCommand, ask: typeof runProgram): DesktopPlatform {
  return {
    ...otherPlatform,
    kind: "darwin",
    localGoogleSubscriptionSupported: true,
    isCloudPlaceholder: darwinPlaceholderTest(run),
    cloudFiles: darwinCloudFiles(ask),
  };
}

function win32(run: SystemCommand, ask: typeof runProgram): DesktopPlatform {
  return {
    ...otherPlatform,
    kind: "win32",
    get localGoogleSubscriptionSupported() {
      return isWin32GoogleSubscriptionQualified();
    },
    isCloudPlaceholder: windowsPlaceholderTest(run),
    cloudFiles: windowsCloudFiles(ask),
    signalOwnedGroup() {
      throw new Error("Windows process trees require the owned PID termination path.");
    },
    terminateOwnedTree: (pid) => killWindowsProcessTree(pid),
  };
}

export function desktopPlatformFor(
  system: string,
  run = runSystemCommand,
  ask = runProgram,
): DesktopPlatform {
  if (system === "darwin") return darwin(run, ask);
  return system === "win32" ? win32(run, ask) : otherPlatform;
}

export const desktopPlatform = desktopPlatformFor(process.platform);
