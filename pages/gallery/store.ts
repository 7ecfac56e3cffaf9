import { t } from "@zundra/localization/strings";
import type { WorkspaceApi } from "../workspace/store/workspace-api.ts";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { pause } from "./pause.ts";

/** A picture of one point. */
const dot =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/** As much of the page API as the kit asks; it answers late, as the real one does. */
const api: WorkspaceApi = {
  chats: {
    async image() {
      await pause(300);
      return dot;
    },
  },
  browser: {
    async sourceTitles(_chatId, addresses) {
      await pause(300);
      return addresses.map((url) => ({ url, title: "How tides work, explained with two buckets" }));
    },
  },
};

export const store = createWorkspaceController(api, { translate: t });
