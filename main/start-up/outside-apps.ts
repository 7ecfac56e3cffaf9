import { join } from "node:path";
import { SessionLease } from "@zundra/gateway/session-lease";
import { createAdapters } from "@zundra/gateway/surfaces/adapters";
import { OutsideApps } from "../outside-apps/outside-apps.ts";
import { ReplayFile } from "../outside-apps/replay-file.ts";
import type { HandlersOf } from "../page-api/handlers.ts";
import type { ProgramLife } from "../program-life.ts";

/** Makes what points the agents' own apps at the program, and gives them their settings back. */
export function openOutsideApps({ home, life }: { home: string; life: ProgramLife }) {
  const lease = new SessionLease(join(home, "session.json"));
  const apps = new OutsideApps(createAdapters(), lease);
  const replay = new ReplayFile(join(home, "replay.json"));
  const restoreAll = () => apps.restoreAll();
  const operations: HandlersOf<"surfaces"> = {
    async "surface:restore"(_page, id) {
      await life.serialize(() => apps.restoreSurface(id));
      return true as const;
    },
  };
  return {
    restoreAll,
    /** Mends what a run has left that was killed; gives why it can't. */
    recover: () => messageOfFailure(lease.recoverIfStale()),
    replay,
    workEnds: { key: restoreAll, account: restoreAll, signOut: restoreAll },
    services: [{ stop: restoreAll }, { stop: () => replay.persistReplay() }],
    operations: [operations],
  };
}

async function messageOfFailure(work: Promise<unknown>): Promise<string | undefined> {
  try {
    await work;
    return undefined;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}
