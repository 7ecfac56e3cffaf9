import type { SessionLease } from "../session-lease.ts";
import { claudeAppSetup } from "./claude-app-settings.ts";
import { claudeSetup } from "./claude-settings.ts";
import { codexAppSetup, codexSetup } from "./codex-settings.ts";
import type { GatewayAddress, SurfaceSetup, SurfaceState } from "./surface-setup.ts";

/** Points an outside agent app at our local gateways, and back. */
export interface SurfaceAdapter {
  readonly displayName: string;
  /** Settings that lead to `gatewayUrl` are what an earlier connection has left. */
  status(gatewayUrl?: string): Promise<SurfaceState>;
  apply(gateway: GatewayAddress): Promise<{ ok: true; changedFiles: string[] }>;
  restore(): Promise<void>;
}

export interface AdapterOptions {
  lease: Pick<SessionLease, "take" | "giveBack">;
  /** What Codex is told of Gemini models, as JSON. */
  codexModelCatalog: () => string;
}

/** The outside apps that can be connected, by their ids and in the order in which they are shown. */
export function createAdapters(options: AdapterOptions): ReadonlyMap<string, SurfaceAdapter> {
  const { lease, codexModelCatalog } = options;
  const adapter = (id: string, displayName: string, setup: SurfaceSetup) =>
    [id, new SettingsAdapter(id, displayName, setup, lease)] as const;
  return new Map([
    adapter("claude-code-cli", "Claude Code CLI", claudeSetup),
    adapter("claude-app", "Claude", claudeAppSetup),
    adapter("codex-cli", "Codex CLI", codexSetup(codexModelCatalog)),
    adapter("codex-app", "Codex", codexAppSetup(codexModelCatalog)),
  ]);
}

class SettingsAdapter implements SurfaceAdapter {
  readonly displayName: string;
  readonly #id: string;
  readonly #setup: SurfaceSetup;
  readonly #lease: AdapterOptions["lease"];

  constructor(
    id: string,
    displayName: string,
    setup: SurfaceSetup,
    lease: AdapterOptions["lease"],
  ) {
    this.#id = id;
    this.displayName = displayName;
    this.#setup = setup;
    this.#lease = lease;
  }

  status = async (gatewayUrl?: string): Promise<SurfaceState> => this.#setup.status(gatewayUrl);

  async apply(gateway: GatewayAddress) {
    const changes = this.#setup.changes(gateway);
    await this.#lease.take(this.#id, changes);
    return { ok: true as const, changedFiles: changes.map(({ path }) => path) };
  }

  restore = (): Promise<void> => this.#lease.giveBack(this.#id);
}
