import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { shownItem } from "./canvas-tabs.ts";

/** How often the shown file is looked at, in milliseconds. */
const interval = 2000;

export interface ChangesOnDiskOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  /** The file is another than it was, or has gone. */
  reload: (item: CanvasItem) => void;
}

/** Notices what commands and other programs make of the shown file, of which no conversation tells. */
export class ChangesOnDisk {
  readonly #options: ChangesOnDiskOptions;
  #timer: ReturnType<typeof setInterval> | undefined;
  /** When the file had changed that was looked at last; 0 for one that isn't there. */
  #last: { id: string; modified: number } | undefined;

  constructor(options: ChangesOnDiskOptions) {
    this.#options = options;
    options.state.addRule({
      act: (now) => {
        if (!watchedItem(now)) {
          this.stop();
        } else if (!this.#timer) {
          this.#timer = setInterval(() => void this.#look(), interval);
          void this.#look();
        }
      },
    });
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  async #look(): Promise<void> {
    const { api, state, reload } = this.#options;
    const item = watchedItem(state.getSnapshot());
    if (!item) return;
    const { id, chatId = "", filePath = "", size, error } = item;
    const last = this.#last?.id === id ? this.#last.modified : undefined;
    const how = { literalPath: size !== undefined, metadataOnly: true };
    const modified = await api?.chats?.readFile?.(chatId, filePath, how).then(
      (file) => file.modified,
      () => 0,
    );
    // Files that aren't on this computer don't tell.
    if (modified === undefined || watchedItem(state.getSnapshot()) !== item) return;
    this.#last = { id, modified };
    // What couldn't be read may have been the file as it was, or none.
    const known = error ? last : (item.modified ?? last);
    if (known !== undefined && known !== modified) reload(item);
  }
}

/** The shown file, if it is to be seen as it is now. */
function watchedItem(snapshot: WorkspaceSnapshot): CanvasItem | undefined {
  const item = snapshot.windowActive === false ? undefined : shownItem(snapshot);
  const isRead = item?.modified !== undefined || item?.kind === "image";
  return isRead && item.filePath && item.chatId && !item.history && !item.loading
    ? item
    : undefined;
}
