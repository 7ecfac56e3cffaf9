/** Points an outside agent app at our local gateways, and back. */
export interface SurfaceAdapter {
  readonly displayName: string;
  status(): Promise<{ state: string; detail?: string | null }>;
  apply(options: { gatewayUrl: string; at: string }): Promise<unknown>;
  restore(): Promise<void>;
}

/** The outside apps that can be connected, by their ids and in the order in which they are shown. */
export function createAdapters(): ReadonlyMap<string, SurfaceAdapter> {
  return new Map();
}
