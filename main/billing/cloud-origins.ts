import type { Settings } from "@zundra/protocol/settings";

const healthTimeoutMs = 4000;

export interface CloudOriginsOptions {
  settings: Pick<Settings["cloud"], "apiOrigin" | "fallbackOrigin">;
  /** The one service to use in place of those in the settings. */
  override?: string | undefined;
  /** Whether a Gemini key is at hand that the local cloud server can use. */
  hasKey: () => boolean;
}

/** Where the cloud workspace service answers: far away, or on this computer in its stead. */
export class CloudOrigins {
  readonly #options: CloudOriginsOptions;
  readonly #override: string | undefined;
  #remote: string;
  #remoteHasKey = false;
  /** The local cloud server, while it runs and passes Gemini calls on. */
  local: string | undefined;

  constructor(options: CloudOriginsOptions) {
    this.#options = options;
    this.#override = options.override?.replace(/\/$/, "") || undefined;
    this.#remote = this.#override ?? options.settings.apiOrigin;
  }

  get remoteHasKey(): boolean {
    return this.#remoteHasKey;
  }

  /** The origins of the far service, in the order in which they are tried. */
  remoteCloudCandidates(): string[] {
    if (this.#override !== undefined) return [this.#override];
    const { apiOrigin, fallbackOrigin } = this.#options.settings;
    return [...new Set([this.#remote, apiOrigin, fallbackOrigin])].filter(Boolean);
  }

  activeCloudOrigin(): string | undefined {
    const isLocal = this.local !== undefined && !this.#remoteHasKey && this.#options.hasKey();
    return (isLocal ? this.local : this.#remote) || undefined;
  }

  /** The far service answered there. */
  use(origin: string, hasKey: boolean): void {
    this.#remote = origin;
    this.#remoteHasKey = hasKey;
  }

  /** Takes the first origin that answers. */
  async probeRemoteCloudHealth(): Promise<void> {
    for (const origin of this.remoteCloudCandidates()) {
      try {
        const signal = AbortSignal.timeout(healthTimeoutMs);
        const response = await fetch(`${origin}/health`, { signal });
        if (!response.ok) continue;
        const health = (await response.json()) as { geminiApiKeyConfigured?: unknown } | null;
        this.use(origin, health?.geminiApiKeyConfigured === true);
        return;
      } catch {
        // The next one may answer.
      }
    }
  }
}
