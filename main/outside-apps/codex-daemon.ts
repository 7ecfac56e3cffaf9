import { dirname, join } from "node:path";
import { codexDaemonSocketPath } from "@zundra/gateway/codex-daemon";
import { codexHome } from "@zundra/gateway/codex-config";
import type { SessionLease } from "@zundra/gateway/session-lease";
import { codexCatalogPath } from "@zundra/gateway/surfaces/codex-settings";
import { UserError } from "@zundra/protocol/user-error";
import { makeParentFolders } from "@zundra/system/replace-file";
import type { Guardian } from "./guardian.ts";

export interface CodexDaemonOptions {
  guardian: Pick<Guardian, "request" | "isThere">;
  lease: Pick<SessionLease, "enableEnvironment" | "restoreEnvironment">;
  /** The engine that the Codex app brings along. */
  findCodexBinary: () => string | undefined;
}

/** Has the guardian serve the Codex app, which looks for its server when it is started. */
export class CodexDaemon {
  readonly #options: CodexDaemonOptions;
  #isServed = false;

  constructor(options: CodexDaemonOptions) {
    this.#options = options;
  }

  async enable(): Promise<void> {
    if (this.#isServed) return;
    const { guardian, lease, findCodexBinary } = this.#options;
    const codexBin = findCodexBinary();
    if (codexBin === undefined) throw new Error("The Codex app has no engine.");
    const socket = codexDaemonSocketPath(codexHome());
    makeParentFolders(socket);
    // Also after a failure there may be something to be turned off.
    this.#isServed = true;
    await guardian.request("start", {
      socket,
      codexBin,
      catalogPath: codexCatalogPath(),
      hostInfo: join(dirname(dirname(codexBin)), "Info.plist"),
    });
    await lease.enableEnvironment();
  }

  async disable(): Promise<void> {
    if (!this.#isServed) return;
    this.#isServed = false;
    const { guardian, lease } = this.#options;
    const ends = await Promise.allSettled([
      lease.restoreEnvironment(),
      guardian.isThere && guardian.request("disable"),
    ]);
    const failure = ends.find((end) => end.status === "rejected");
    if (failure) throw new UserError("error.daemonIncomplete", {}, { cause: failure.reason });
  }
}
