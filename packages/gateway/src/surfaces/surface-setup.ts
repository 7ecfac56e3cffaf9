import type { SettingsChange } from "./own-settings.ts";

export interface SurfaceState {
  /**
   * "inactive": the app has the models of its maker. "external": somebody has chosen others. "owned": an
   * earlier version of this program has still to give its settings back.
   */
  state: "inactive" | "external" | "owned";
  detail?: string | null;
}

export interface GatewayAddress {
  gatewayUrl: string;
  /** What the app must show there. */
  token: string;
}

/** How an outside app is told where its models come from, as changes of its settings files. */
export interface SurfaceSetup {
  /** What leads to our own gateway was left by an earlier connection, and keeps nobody from another. */
  status: (gatewayUrl?: string) => SurfaceState;
  changes: (gateway: GatewayAddress) => SettingsChange[];
}
