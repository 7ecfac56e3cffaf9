import type { Translate } from "@zundra/localization/strings";
import { chatOrConfig } from "../../facts/open-chat.ts";
import type { Composer } from "../composer/composer.ts";
import { hasContent } from "../drafts/draft-keys.ts";
import type { Notices } from "../notices.ts";
import { chatProjectContext } from "../projects/chat-project-context.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WakeOptions, WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Message } from "./outgoing.ts";

interface WakingOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  composer: Composer;
}

/** The device that is to work is away; the value tells whether a message can wait for it. */
const offlineCodes: ReadonlyMap<unknown, boolean> = new Map([
  ["local_workspace_requires_device", true],
  ["source_device_required", true],
  ["device_offline", true],
  // Somebody has to pay in its place, or to wake it.
  ["subscription_device_offline", false],
  ["native_account_device_offline", false],
]);

export const isOfflineCode = (code: unknown): boolean => offlineCodes.has(code);

const codeOf = (error: unknown) => (error as { code?: unknown } | undefined)?.code;

/** The device with the files of the open chat, or of the next one, can't be reached. */
export function isDeviceAway(snapshot: WorkspaceSnapshot): boolean {
  const project = chatProjectContext(snapshot)?.project;
  if (project?.storageMode === "local") return project.available === false;
  const { targetDeviceId } = chatOrConfig(snapshot) as { targetDeviceId?: string };
  const device = snapshot.devices?.find(
    ({ deviceId, aliasDeviceIds = [] }) =>
      targetDeviceId !== undefined && [deviceId, ...aliasDeviceIds].includes(targetDeviceId),
  );
  return device?.online === false;
}

/** Leaves messages with the cloud until the device that is to work on them is back. */
export class Waking {
  readonly #options: WakingOptions;

  constructor(options: WakingOptions) {
    this.#options = options;
  }

  /** What the composer holds now would have to wait. */
  get isNeeded(): boolean {
    const { api, state } = this.#options;
    return Boolean(api?.chats?.queueForWake) && isDeviceAway(state.getSnapshot());
  }

  /** Takes what the composer holds. */
  readonly queueForWake = async (): Promise<void> => {
    const { api, state, translate, notices, composer } = this.#options;
    const queue = api?.chats?.queueForWake;
    const capture = composer.capture();
    if (!queue || !hasContent(capture)) return;
    const isSameAccount = state.noteAccount();
    const isHere = () => isSameAccount() && composer.isCurrent(capture);
    const { draft, attachments } = capture;
    const selection = selectionOf(state.getSnapshot());
    try {
      const chatId = await composer.ensureAttachmentChat(capture);
      await queue(chatId, draft, attachments, false, { selection });
      if (!isSameAccount()) return;
      composer.complete(capture);
      if (!isHere()) return;
      const { offlineRelay } = state.getSnapshot();
      const isShown = api?.chats?.wakeQueue && !isAboutPaying(offlineRelay?.code);
      state.commit({ offlineRelay: null });
      if (!isShown) notices.setNotice(translate("shell.wakeQueued"));
    } catch (error) {
      if (isHere()) notices.notifyError(error);
    }
  };

  /** Whether a message that couldn't be sent waits for its device now. */
  async keep(chatId: string, { text, attachments, isReview }: Message, error: unknown) {
    const queue = this.#options.api?.chats?.queueForWake;
    if (!queue || isReview || !offlineCodes.get(codeOf(error))) return false;
    try {
      await queue(chatId, text, attachments, false);
      return true;
    } catch {
      return false;
    }
  }

  /** Tells beside the composer what can be done; false when the failure is another one. */
  tell(chatId: string, error: unknown): boolean {
    const code = codeOf(error);
    if (typeof code !== "string" || !isOfflineCode(code)) return false;
    this.#options.state.commit({ offlineRelay: { chatId, code }, notice: null });
    return true;
  }
}

const isAboutPaying = (code: string | undefined) => code === "subscription_device_offline";

function selectionOf(snapshot: WorkspaceSnapshot): NonNullable<WakeOptions["selection"]> {
  const { model, effort, permission, executionMode, customAgent } = chatOrConfig(snapshot);
  return {
    agent: snapshot.chat?.agent ?? snapshot.agent,
    model,
    effort,
    permission,
    ...(executionMode && { executionMode }),
    ...(customAgent && { customAgent }),
  };
}
