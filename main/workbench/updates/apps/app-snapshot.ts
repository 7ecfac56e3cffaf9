import type { AgentAppState } from "@zundra/protocol/records/updates";
import * as z from "zod";

/** In the order in which they are listed. */
export const agentApps = {
  "codex-app": "Codex",
  "chatgpt-app": "ChatGPT",
  "claude-app": "Claude",
  "antigravity-app": "Antigravity",
  "antigravity-ide": "Antigravity IDE",
} as const;
export type AgentAppId = keyof typeof agentApps;
export const agentAppIds = Object.keys(agentApps) as AgentAppId[];

const fields = {
  processes: z.array(
    z.object({
      pid: z.int().min(1),
      launchedAt: z.number(),
      bundlePath: z.string(),
      bundleIdentifier: z.string(),
    }),
  ),
  version: z.string().nullish(),
  build: z.string().nullish(),
  otherRunningCopies: z.boolean().nullish(),
};
/** One app as the helper sees it. */
export const appSnapshotSchema = z.discriminatedUnion("installed", [
  z.object({
    ...fields,
    installed: z.literal(true),
    bundlePath: z.string(),
    bundleIdentifier: z.string(),
    /** Another text means another installation. */
    identity: z.string().min(1),
  }),
  z.object({ ...fields, installed: z.literal(false) }),
]);
export type AppSnapshot = z.infer<typeof appSnapshotSchema> & { target: AgentAppId; name: string };

export function isSameApp(one: AppSnapshot, other: AppSnapshot): boolean {
  return (
    one.installed &&
    other.installed &&
    one.identity === other.identity &&
    one.bundlePath === other.bundlePath &&
    one.bundleIdentifier === other.bundleIdentifier
  );
}

export function hasSameProcesses(one: AppSnapshot, other: AppSnapshot): boolean {
  const textOf = ({ processes }: AppSnapshot) =>
    processes
      .map(({ pid, launchedAt, bundlePath, bundleIdentifier }) =>
        [pid, launchedAt, bundlePath, bundleIdentifier].join(":"),
      )
      .toSorted()
      .join("|");
  return textOf(one) === textOf(other);
}

/** What pages see; without a snapshot nobody can tell. */
export function appState(target: AgentAppId, snapshot: AppSnapshot | undefined): AgentAppState {
  const name = agentApps[target];
  if (!snapshot) {
    return {
      target,
      name,
      available: false,
      installed: null,
      running: null,
      instanceCount: null,
      version: null,
      build: null,
      message:
        "App controls are unavailable. Reopen Zundra after restoring its app-control component.",
    };
  }
  const { installed, processes, version = null, build = null } = snapshot;
  const running = processes.length > 0;
  const isWhat = running ? "open" : installed ? "ready to open" : "not installed";
  return {
    target,
    name,
    available: true,
    installed,
    running,
    instanceCount: processes.length,
    version,
    build,
    message: `${name} is ${isWhat}.`,
  };
}
