import type { EventEmitter } from "node:events";

export interface FeedUpdaterEvents {
  "checking-for-update": [];
  "update-available": [];
  "update-not-available": [];
  "update-downloaded": [];
  error: [unknown];
}

/** Follows a feed of versions, and puts a newer one in the program's place. */
export interface FeedUpdater extends EventEmitter<FeedUpdaterEvents> {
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
export interface InstallerUpdater extends EventEmitter<{ error: [unknown] }> {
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
