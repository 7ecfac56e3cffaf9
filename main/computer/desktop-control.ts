import type { AskHelper } from "./ask-helper.ts";

/** The desktop of one system. */
export interface DesktopControl {
  readonly platform: "darwin" | "win32";
  readonly ask: AskHelper;
  /** Whether there is a helper. Where the program makes it itself when it is needed, there is. */
  readonly isReady: () => boolean;
}
