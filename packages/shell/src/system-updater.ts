/** How a search for newer versions goes on. "error" comes with what went wrong. */
export type FeedEvent =
  | "checking-for-update"
  | "update-available"
  | "update-not-available"
  | "update-downloaded"
  | "error";

/** Follows a feed of versions, and puts a newer one in the program's place. */
export interface FeedUpdater {
  on(event: FeedEvent, listener: () => void): unknown;
  off(event: FeedEvent, listener: () => void): unknown;
  setFeedURL(feed: { url: string; serverType: "json" }): void;
  /** Events tell how it goes. */
  checkForUpdates(): void;
  verifyBeforeInstall?(): Promise<void>;
  quitAndInstall(): void;
}

export interface AvailableUpdate {
  isUpdateAvailable: boolean;
  updateInfo: { files: readonly { url: string; sha512?: string | undefined }[] };
  cancellationToken?: unknown;
}

/** Fetches installer packages and runs them. */
export interface InstallerUpdater {
  on(event: "error", listener: () => void): unknown;
  autoInstallOnAppQuit: boolean;
  autoDownload: boolean;
  allowDowngrade: boolean;
  disableDifferentialDownload: boolean;
  logger: unknown;
  /** Null accepts a file, a text refuses it. */
  verifyUpdateCodeSignature: (names: readonly string[], path: string) => Promise<string | null>;
  setFeedURL(feed: { provider: "generic"; url: string }): void;
  checkForUpdates(): Promise<AvailableUpdate | null>;
  downloadUpdate(token: unknown): Promise<readonly string[]>;
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): void;
}

/** What a system has for replacing an installed program: macOS follows a feed, Windows runs installers. */
export type SystemUpdater = { feed: FeedUpdater } | { installer: InstallerUpdater };
