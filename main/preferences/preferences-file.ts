import { lstatSync, realpathSync } from "node:fs";
import { defaultImageModelId } from "@zundra/protocol/image-models";
import { defaultModelId, visibleChatModelIds } from "@zundra/protocol/models";
import type { Preferences } from "@zundra/protocol/records/preferences";
import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readCheckedFile } from "@zundra/system/read-file";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";
import { type PreferencePatch, unique, visibleModels } from "./preferences.ts";

const maximumBytes = 4 * 1024 * 1024;

/**
 * Image models that earlier versions chose by themselves. One of them in a file is the user's own
 * choice only where the file says so.
 */
const formerDefaultImageModels = ["gemini-3.1-flash-image", "gemini-nano-banana-2.1"];

/** What was on offer before files told which models their user had seen. */
const firstVisibleModels = [defaultModelId, "gemini-4-argon", "gemini-4-carbon"];

/** What of the preferences the user has set, though it looks like a default. */
export interface Customized {
  computerUse: boolean;
  blockedApps: boolean;
}

/** The preferences on the disk: one JSON object, which older and newer versions share. */
export class PreferencesFile {
  readonly #path: string;
  readonly #onProblem: (error: unknown) => void;

  constructor(path: string, onProblem: (error: unknown) => void) {
    this.#path = path;
    this.#onProblem = onProblem;
  }

  /** The stored preferences as a patch of the defaults; nothing without a file. */
  read(): { patch: PreferencePatch; customized: Customized } | undefined {
    return readOrBeginAnew(this.#path, this.#onProblem, () => {
      if (!lstatSync(this.#path, { throwIfNoEntry: false })) return undefined;
      const { bytes } = readCheckedFile(realpathSync(this.#path), { maximumBytes });
      const stored: unknown = JSON.parse(bytes.toString());
      if (!isRecord(stored)) throw new Error("The preferences are no object.");
      return { patch: migrated(stored), customized: customizedIn(stored) };
    });
  }

  write(preferences: Preferences, customized: Customized): void {
    makeParentFolders(this.#path);
    replaceFile(this.#path, JSON.stringify(stored(preferences, customized)));
  }
}

function stored(preferences: Preferences, customized: Customized): object {
  const { geminiImageModel, ...others } = preferences;
  return {
    ...others,
    // A default that is not in the file moves on with the next version.
    ...(geminiImageModel !== defaultImageModelId && { geminiImageModel }),
    autoModelMigrated: true,
    ...(formerDefaultImageModels.includes(geminiImageModel) && {
      geminiImageModelCustomized: true,
    }),
    ...(customized.computerUse && { computerUseCustomized: true }),
    ...(customized.blockedApps && { computerBlockedAppsCustomized: true }),
  };
}

const customizedIn = (stored: PreferencePatch): Customized => ({
  computerUse: stored.computerUseCustomized === true,
  blockedApps: stored.computerBlockedAppsCustomized === true,
});

/** Leaves out what older versions stored without the user's doing, and adds new models. */
function migrated(stored: PreferencePatch): PreferencePatch {
  const patch = { ...stored };
  const { computerUse, blockedApps } = customizedIn(stored);
  const { geminiImageModel, computerUseBlockedApps } = stored;
  const isFormerDefault = formerDefaultImageModels.some((id) => id === geminiImageModel);
  if (isFormerDefault && stored.geminiImageModelCustomized !== true) delete patch.geminiImageModel;
  if (!computerUse && stored.computerUseEnabled === false) delete patch.computerUseEnabled;
  const blocksNothing =
    Array.isArray(computerUseBlockedApps) && computerUseBlockedApps.length === 0;
  if (!blockedApps && blocksNothing) delete patch.computerUseBlockedApps;
  if (Array.isArray(stored.enabledModels)) {
    patch.enabledModels = enabledModels(stored.enabledModels, stored.seenVisibleModels);
  }
  if (stored.defaultModel === "auto") patch.defaultModel = defaultModelId;
  return patch;
}

function enabledModels(enabled: readonly unknown[], seen: unknown): readonly string[] {
  const known: readonly unknown[] = Array.isArray(seen) ? seen : firstVisibleModels;
  const added = visibleChatModelIds.filter((id) => !known.includes(id));
  const models = unique([...visibleModels(enabled), ...added]);
  return models.length > 0 ? models : visibleChatModelIds;
}
