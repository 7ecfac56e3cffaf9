import type { SessionLease } from "@zundra/gateway/session-lease";
import type { SurfaceAdapter } from "@zundra/gateway/surfaces/adapters";
import type { inspectSurface } from "@zundra/gateway/surfaces/inspect";
import type { SurfaceStatus } from "@zundra/protocol/records/agents";
import { UserError } from "@zundra/protocol/user-error";
import type { CodexDaemon } from "./codex-daemon.ts";
import type { Guardian } from "./guardian.ts";
import type { GatewayPorts, LocalGateways } from "./local-gateways.ts";

export interface OutsideAppsOptions {
  adapters: ReadonlyMap<string, SurfaceAdapter>;
  lease: Pick<SessionLease, "restore">;
  gateways: Pick<LocalGateways, "start" | "stop" | "ports">;
  guardian: Pick<Guardian, "start" | "disarm">;
  codexDaemon: Pick<CodexDaemon, "enable" | "disable">;
  inspect: typeof inspectSurface;
  /** Whether an app is being replaced by a newer version. */
  isBeingUpdated?: (id: string) => boolean;
}

const gatewayUrlFor = (id: string, { claude, codex }: GatewayPorts) =>
  id.startsWith("codex") ? `http://127.0.0.1:${codex}/v1` : `http://127.0.0.1:${claude}`;

/** The agents' own apps that this run has pointed at the program. Changes come one after the other. */
export class OutsideApps {
  /** Their ids, in the order in which they were connected. */
  readonly active = new Set<string>();
  readonly #options: OutsideAppsOptions;
  /** Some app may have to get its settings back. */
  #holdsSettings = false;

  constructor(options: OutsideAppsOptions) {
    this.#options = options;
  }

  statuses(): Promise<SurfaceStatus[]> {
    const { adapters, gateways, inspect } = this.#options;
    const rows = [...adapters].map(async ([id, adapter]): Promise<SurfaceStatus> => {
      const tool = await inspect(id);
      const facts = { id, name: adapter.displayName, ...tool };
      if (this.active.has(id)) {
        return { ...facts, state: "active", detail: "Managed by this session" };
      }
      const { state, detail = null } = await adapter.status(gatewayUrlFor(id, gateways.ports));
      return { ...facts, state: state === "external" ? "unknown" : "inactive", detail };
    });
    return Promise.all(rows);
  }

  /** Points an app at the program. After a failure it is as it was. */
  async apply(id: string): Promise<{ ok: true; changedFiles: string[] }> {
    const { adapters, gateways, guardian, codexDaemon, inspect, isBeingUpdated } = this.#options;
    const adapter = adapters.get(id);
    if (!adapter) throw new UserError("error.unknownIntegration");
    if (isBeingUpdated?.(id)) {
      throw new Error(
        "This agent is being updated. Wait for the update to finish before connecting Gemini.",
      );
    }
    if (this.active.has(id)) return { ok: true, changedFiles: [] };
    const { compatibility } = await inspect(id);
    if (!compatibility.allowed) throw new UserError("error.integrationPaused");
    const { state } = await adapter.status(gatewayUrlFor(id, gateways.ports));
    if (state === "external") throw new UserError("error.externalIntegration");
    if (state === "owned") throw new UserError("error.claudeOwned");
    try {
      const token = await gateways.start();
      await guardian.start();
      this.#holdsSettings = true;
      const result = await adapter.apply({ gatewayUrl: gatewayUrlFor(id, gateways.ports), token });
      if (id === "codex-app") await codexDaemon.enable();
      this.active.add(id);
      return result;
    } catch (error) {
      if (this.#holdsSettings) await this.#giveBack(id);
      if (this.active.size === 0) await this.#end();
      throw error;
    }
  }

  /** Gives an app its own settings back. After a failure it still counts as connected. */
  async restoreSurface(id: string): Promise<void> {
    if (this.active.has(id)) {
      await this.#giveBack(id);
      this.active.delete(id);
    }
    if (this.active.size === 0) await this.#end();
  }

  /** Ends at the first failure; another try goes on from there. */
  async restoreAll(): Promise<void> {
    for (const id of this.active) await this.restoreSurface(id);
    await this.#end();
  }

  async #giveBack(id: string): Promise<void> {
    const { adapters, codexDaemon } = this.#options;
    if (id === "codex-app") await codexDaemon.disable();
    await adapters.get(id)?.restore();
  }

  /**
   * Settings come first: no app may be left with an address where nobody answers. What an earlier run has
   * left is the next start's to mend, and keeps nobody from quitting.
   */
  async #end(): Promise<void> {
    const { lease, gateways, guardian } = this.#options;
    if (this.#holdsSettings) await lease.restore();
    this.#holdsSettings = false;
    guardian.disarm();
    await gateways.stop();
  }
}
