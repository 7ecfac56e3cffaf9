import type { SessionLease } from "@zundra/gateway/session-lease";
import type { SurfaceAdapter } from "@zundra/gateway/surfaces/adapters";

/** The agents' own apps that this run has pointed at the program. */
export class OutsideApps {
  /** Their ids, in the order in which they were connected. */
  readonly active = new Set<string>();
  readonly #adapters: ReadonlyMap<string, Pick<SurfaceAdapter, "restore">>;
  readonly #lease: Pick<SessionLease, "restore">;
  /** The last app has its settings back, and the lease on them has still to end. */
  #leaseIsLeft = false;

  constructor(
    adapters: ReadonlyMap<string, Pick<SurfaceAdapter, "restore">>,
    lease: Pick<SessionLease, "restore">,
  ) {
    this.#adapters = adapters;
    this.#lease = lease;
  }

  /** Gives an app its own settings back. After a failure it still counts as connected. */
  async restoreSurface(id: string): Promise<void> {
    if (!this.active.has(id)) return;
    await this.#adapters.get(id)?.restore();
    this.active.delete(id);
    this.#leaseIsLeft = this.active.size === 0;
    await this.#endLease();
  }

  /** Ends at the first failure; another try goes on from there. */
  async restoreAll(): Promise<void> {
    for (const id of this.active) await this.restoreSurface(id);
    await this.#endLease();
  }

  /** What an earlier run has left is the next start's to mend, and keeps nobody from quitting. */
  async #endLease(): Promise<void> {
    if (this.#leaseIsLeft) await this.#lease.restore();
    this.#leaseIsLeft = false;
  }
}
