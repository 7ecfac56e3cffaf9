import type { AppUpdateStatus } from "@zundra/protocol/records/updates";
import type { FeedEvent, FeedUpdater } from "@zundra/shell/system-updater";
import { type Clock, systemClock } from "@zundra/system/clock";
import type { ReleaseChannel } from "./release-channel.ts";

export interface ProgramUpdaterOptions {
  channel: ReleaseChannel;
  /** Only an installed program can be replaced. */
  packaged: boolean;
  platform: NodeJS.Platform;
  /** Who has signed the running program, as far as the system tells. */
  windowsFingerprint: string | null;
  signedTeam: string | null;
  isBusy: () => boolean;
  /** Stops everything, and then lets `install` replace the program. When either fails, everything goes on. */
  quitTo: (install: () => void) => Promise<void>;
  changed: (status: AppUpdateStatus) => void;
  clock?: Clock;
}

type Phase = AppUpdateStatus["phase"];

const intervalMs = 4 * 3_600_000;
const notVerified =
  "Zundra couldn’t verify or download the update. Your installed application was left in place.";
const phaseAfter = {
  "checking-for-update": "checking",
  "update-available": "downloading",
  "update-not-available": "idle",
  "update-downloaded": "ready",
} as const satisfies Partial<Record<FeedEvent, Phase>>;

/** Brings newer versions of the program: only those of its own maker, and never under running work. */
export class ProgramUpdater {
  readonly #backend: FeedUpdater | undefined;
  readonly #options: ProgramUpdaterOptions;
  readonly #clock: Clock;
  readonly #ends: (() => void)[] = [];
  #phase: Phase = "unavailable";
  #message: string | undefined = "Available in signed release builds.";
  #isInstalling = false;
  #endWait = () => {};

  /** Without a backend nothing is ever fetched. */
  constructor(backend: FeedUpdater | undefined, options: ProgramUpdaterOptions) {
    this.#backend = backend;
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    const url = trustedFeed(options);
    if (!url || !backend) return;
    this.#phase = "idle";
    this.#message = undefined;
    backend.setFeedURL({ url, serverType: "json" });
    for (const [event, phase] of Object.entries(phaseAfter)) {
      this.#listen(event as keyof typeof phaseAfter, () => this.#set(phase));
    }
    // What the backend says can hold addresses.
    this.#listen("error", () => this.#set("failed", notVerified));
  }

  status(): AppUpdateStatus {
    const blocked = this.#phase !== "unavailable" && (this.#isInstalling || this.#options.isBusy());
    return { phase: this.#phase, blocked, ...(this.#message && { message: this.#message }) };
  }

  check(): AppUpdateStatus {
    if (this.#phase !== "idle" && this.#phase !== "failed") return this.status();
    if (this.#options.isBusy()) {
      throw new Error(
        "Finish running tasks, approvals and agent installations before checking for an application update.",
      );
    }
    this.#set("checking");
    try {
      this.#backend?.checkForUpdates();
    } catch {
      this.#set("failed", "Zundra couldn’t check for an update. Try again later.");
    }
    return this.status();
  }

  setAutomatic(isOn: boolean): void {
    this.#endWait();
    if (!isOn || this.#phase === "unavailable") return;
    this.#endWait = this.#clock.after(intervalMs, () => this.setAutomatic(true));
    if (!this.#isInstalling && !this.#options.isBusy()) this.check();
  }

  async install(): Promise<void> {
    const { isBusy, quitTo } = this.#options;
    if (this.#phase !== "ready" || this.#isInstalling || isBusy()) {
      throw new Error("Finish current activity before installing the verified application update.");
    }
    this.#isInstalling = true;
    try {
      await this.#backend?.verifyBeforeInstall?.();
      if (isBusy()) throw new Error("Something has begun meanwhile.");
      await quitTo(() => this.#backend?.quitAndInstall());
    } catch (cause) {
      this.#isInstalling = false;
      this.#set(
        "failed",
        "The update couldn’t be installed. Your existing application and recovery data were preserved.",
      );
      throw new Error("Application update installation did not complete.", { cause });
    }
  }

  stop(): void {
    this.#endWait();
    for (const end of this.#ends.splice(0)) end();
  }

  #listen(event: FeedEvent, listener: () => void): void {
    this.#backend?.on(event, listener);
    this.#ends.push(() => this.#backend?.off(event, listener));
  }

  #set(phase: Phase, message?: string): void {
    this.#phase = phase;
    this.#message = message;
    this.#options.changed(this.status());
  }
}

/** Nothing unless the running program comes from whoever signs the newer ones. */
function trustedFeed(options: ProgramUpdaterOptions): string | undefined {
  const { channel, packaged, platform, windowsFingerprint, signedTeam } = options;
  if (!packaged) return undefined;
  if (platform === "win32") {
    const { certificates, feedURL } = channel.windows ?? {};
    const isOurs = windowsFingerprint !== null && certificates?.includes(windowsFingerprint);
    return isOurs ? feedURL : undefined;
  }
  const isOurs = channel.teamId !== null && channel.teamId === signedTeam;
  return isOurs ? (channel.feedURL ?? undefined) : undefined;
}
