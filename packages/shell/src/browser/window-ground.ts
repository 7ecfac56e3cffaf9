import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Session } from "./connection.ts";

/**
 * What a window shows until its page is drawn. The browser takes that colour from its theme, so it gets
 * one of ours before the window opens.
 */
export class WindowGround {
  readonly #browser: Session;
  readonly #folder: string;
  /** That of the last window. */
  color: string | undefined;
  #used: Promise<void> = Promise.resolve();

  constructor(browser: Session, profileFolder: string) {
    this.#browser = browser;
    this.#folder = join(profileFolder, "ground");
  }

  /** Such as "#2b2d31". Resolves when the next window has it. */
  use(color: string): Promise<void> {
    if (color !== this.color) {
      this.color = color;
      // Without it the window opens as well.
      this.#used = this.#used.then(() => this.#load(color)).catch(console.error);
    }
    return this.#used;
  }

  async #load(color: string): Promise<void> {
    const ground = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
    const colors = {
      frame: ground,
      frame_inactive: ground,
      toolbar: ground,
      ntp_background: ground,
    };
    const manifest = { manifest_version: 3, name: "Ground", version: "1", theme: { colors } };
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await writeFile(join(this.#folder, "manifest.json"), JSON.stringify(manifest));
    await this.#browser.send("Extensions.loadUnpacked", { path: this.#folder });
  }
}
