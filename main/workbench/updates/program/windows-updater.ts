import { EventEmitter } from "node:events";
import type {
  AvailableUpdate,
  FeedEvent,
  FeedUpdater,
  InstallerUpdater,
} from "@zundra/shell/system-updater";
import type { WindowsReleaseTrust } from "./release-channel.ts";
import { verifyWindowsArtifact, windowsSigner } from "./windows-signature.ts";

/** Lets an installer updater fetch and run nothing but what the trusted publisher has signed. */
export class WindowsUpdater
  extends EventEmitter<Record<FeedEvent, unknown[]>>
  implements FeedUpdater
{
  readonly #installer: InstallerUpdater;
  readonly #trust: WindowsReleaseTrust;
  readonly #signerOf: typeof windowsSigner;
  #update: { path: string; sha512: string } | undefined;
  #isChecking = false;

  constructor(
    installer: InstallerUpdater,
    trust: WindowsReleaseTrust,
    signerOf: typeof windowsSigner = windowsSigner,
  ) {
    super();
    this.#installer = installer;
    this.#trust = trust;
    this.#signerOf = signerOf;
    Object.assign(installer, {
      autoInstallOnAppQuit: false,
      autoDownload: false,
      allowDowngrade: false,
      disableDifferentialDownload: false,
      logger: null,
    });
    installer.verifyUpdateCodeSignature = async (_names, path) => {
      const signer = await signerOf(path);
      const isTrusted = signer !== null && trust.certificates.includes(signer);
      return isTrusted ? null : "Windows update publisher rejected";
    };
    installer.on("error", () => this.emit("error", new Error("Windows update failed")));
  }

  setFeedURL({ url }: { url: string }): void {
    if (url !== this.#trust.feedURL) throw new Error("Unrecognized Windows update source");
    this.#installer.setFeedURL({ provider: "generic", url });
  }

  checkForUpdates(): void {
    if (this.#isChecking) return;
    this.#isChecking = true;
    void this.#check()
      .catch(() => void this.emit("error", new Error("Windows update verification failed")))
      .finally(() => {
        this.#isChecking = false;
      });
  }

  async verifyBeforeInstall(): Promise<void> {
    const { path, sha512 } = this.#verified();
    await verifyWindowsArtifact(path, sha512, this.#trust.certificates, this.#signerOf);
  }

  quitAndInstall(): void {
    this.#verified();
    this.#installer.quitAndInstall(false, true);
  }

  #verified() {
    if (!this.#update) throw new Error("Verified Windows update unavailable");
    return this.#update;
  }

  async #check(): Promise<void> {
    this.emit("checking-for-update");
    const found = await this.#installer.checkForUpdates();
    if (!found?.isUpdateAvailable) {
      this.emit("update-not-available");
      return;
    }
    const sha512 = this.#digestOf(found);
    this.emit("update-available");
    const [path] = await this.#installer.downloadUpdate(found.cancellationToken);
    if (!path) throw new Error("Windows installer unavailable");
    await verifyWindowsArtifact(path, sha512, this.#trust.certificates, this.#signerOf);
    this.#update = { path, sha512 };
    this.emit("update-downloaded");
  }

  /** Of the one installer that the feed offers, which must lie in the feed itself. */
  #digestOf({ updateInfo }: AvailableUpdate): string {
    const installers = updateInfo.files.filter(({ url }) => /\.exe$/i.test(url));
    const [installer] = installers;
    if (installers.length !== 1 || !installer?.sha512) {
      throw new Error("Missing Windows installer integrity");
    }
    const { href } = new URL(installer.url, this.#trust.feedURL);
    if (!href.startsWith(this.#trust.feedURL) || /[?#]/.test(href)) {
      throw new Error("Unexpected Windows installer source");
    }
    return installer.sha512;
  }
}
