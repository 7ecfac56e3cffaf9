interface BooleanSetting {
  set(setting: { value: boolean }): Promise<void>;
}

/** The few of the browser's extension interfaces that the companion uses. */
interface ExtensionApi {
  downloads: { setUiOptions(options: { enabled: boolean }): Promise<void> };
  offscreen: {
    createDocument(options: {
      url: string;
      reasons: string[];
      justification: string;
    }): Promise<void>;
  };
  power: { requestKeepAwake(level: "system"): void; releaseKeepAwake(): void };
  privacy: {
    network: Record<"networkPredictionEnabled", BooleanSetting>;
    services: Record<
      | "autofillAddressEnabled"
      | "autofillCreditCardEnabled"
      | "passwordSavingEnabled"
      | "translationServiceEnabled",
      BooleanSetting
    >;
  };
  notifications: {
    create(id: string, options: Record<string, unknown>): Promise<string>;
    clear(id: string): Promise<boolean>;
    onClicked: ExtensionEvent<[id: string]>;
    onClosed: ExtensionEvent<[id: string]>;
  };
  system: {
    display: {
      getInfo(): Promise<{ workArea: Area; isPrimary: boolean }[]>;
      onDisplayChanged: ExtensionEvent<[]>;
    };
  };
  tabs: {
    setZoomSettings(id: number, settings: { mode: "disabled" }): Promise<void>;
    onUpdated: ExtensionEvent<[id: number, change: { status?: "loading" | "complete" }]>;
  };
  windows: {
    create(options: Record<string, unknown>): Promise<BrowserWindow>;
    update(id: number, options: Record<string, unknown>): Promise<BrowserWindow>;
    onBoundsChanged: ExtensionEvent<[window: BrowserWindow]>;
  };
}

interface ExtensionEvent<Args extends unknown[]> {
  addListener(listener: (...args: Args) => void): void;
}

export interface Area {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface BrowserWindow extends Area {
  id: number;
  state: "normal" | "minimized" | "maximized" | "fullscreen";
}

export const { chrome } = globalThis as unknown as { chrome: ExtensionApi };
