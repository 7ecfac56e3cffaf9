import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isPortablePath } from "@zundra/protocol/paths";
import { BridgeError, type MountGrant } from "../../context.ts";
import { isGitFolder } from "../../served-names.ts";
import { folderIdentity } from "../../worker/entry-status.ts";
import { inRoot } from "../../worker/mount-folders.ts";
import { applyMerge } from "./apply-merge.ts";
import { contentOf, readHead } from "./cloud-head.ts";
import type { SyncedFolder } from "./synced-folder.ts";
import { restoreHistory, historyOf } from "./git-history.ts";
import { LocalContent } from "./local-content.ts";

export interface NewCopy extends Omit<SyncedFolder, "mount"> {
  parent: MountGrant;
  name: string;
  /** Private: says of each folder that isn't whole yet where it is. */
  checkouts: string;
}

export interface CheckedOut {
  root: string;
  identity: string;
  base: string | null;
}

/** Makes a folder of what the cloud has. It gets its name when it is whole; until then nobody sees it. */
export async function checkOut(copy: NewCopy): Promise<CheckedOut> {
  const { parent, name, state, commit, workspaceId } = copy;
  const isTaken = () => lstatSync(join(parent.root, name), { throwIfNoEntry: false }) !== undefined;
  if (!isPortablePath(name) || name.includes("/") || isGitFolder(name)) {
    throw new BridgeError("scope");
  }
  if (isTaken()) throw new BridgeError("checkout_destination_exists");

  const placed = { ...copy, mount: parent };
  const head = await readHead(placed);
  const manifest = head.manifest ?? {
    formatVersion: 3,
    workspaceId,
    baseRevision: null,
    entries: [],
  };
  if (manifest.entries.some(({ tier }) => tier === "B" || tier === "S")) {
    throw new BridgeError("workspace_sync_incomplete");
  }
  const hidden = `.zundra-checkout-${randomUUID()}`;
  const unfinished = join(hidden, "folder");
  const hiddenPath = join(parent.root, unfinished);
  const note = join(copy.checkouts, hidden);
  mkdirSync(copy.checkouts, { recursive: true, mode: 0o700 });
  writeFileSync(note, parent.root, { mode: 0o600 });
  try {
    inRoot(parent, () => {
      // Plain secrets lie in it before anybody has said who may read them.
      mkdirSync(hidden, { mode: 0o700 });
      mkdirSync(unfinished);
    });
    const mount: MountGrant = {
      root: hiddenPath,
      identity: folderIdentity(hiddenPath),
      policy: "cloud",
    };
    const cloud = contentOf(placed, { ...head, manifest });
    const files = new Map(
      manifest.entries.map((entry) => [entry.relPath, { entry, from: "cloud" as const }]),
    );
    const nothing = { known: new Map(), copies: new Map() };
    const isWhole = await applyMerge(
      { mount, commit, staging: copy.staging, backups: copy.backups, isNew: true },
      {
        files,
        local: new Map(),
        content: new LocalContent(mount, copy.staging, nothing),
        cloud,
        applied: () => {},
      },
    );
    if (!isWhole) throw new BridgeError("checkout_destination_changed");
    // At once for all files: one by one would take minutes.
    const place = process.platform === "linux" ? ["-f", mount.root] : [];
    if (process.platform !== "win32") spawnSync("sync", place, { stdio: "ignore" });
    await restoreHistory(mount, manifest, cloud);
    const history = historyOf(mount);
    if (isTaken()) throw new BridgeError("checkout_destination_changed");
    inRoot(parent, () => commit.exclusive(unfinished, name));
    state.isFor(mount);
    state.agree({ base: head.revision, entries: manifest.entries, history });
    return { root: join(parent.root, name), identity: mount.identity, base: head.revision };
  } finally {
    rmSync(join(parent.root, hidden), { recursive: true, force: true });
    rmSync(note, { force: true });
  }
}
