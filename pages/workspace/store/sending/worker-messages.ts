import type { Translate } from "@zundra/localization/strings";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { formatMention } from "@zundra/protocol/mentions";
import type { TurnItem } from "@zundra/protocol/records/turn";
import type { ComposerCapture } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Notices } from "../notices.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface WorkerMessagesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  composer: Pick<Composer, "isCurrent" | "complete">;
}

/** Messages for one of the agent's helpers, which begin with its mention. */
export class WorkerMessages {
  readonly #options: WorkerMessagesOptions;

  constructor(options: WorkerMessagesOptions) {
    this.#options = options;
  }

  /** False when the message is for nobody but the agent itself. */
  async send(capture: ComposerCapture): Promise<boolean> {
    const { api, state, translate, notices, composer } = this.#options;
    const { chat } = state.getSnapshot();
    const { draft, agent, attachments } = capture;
    const action = api?.agentTasks?.action;
    // Where helpers can't be reached, their agent hears of it.
    if (!action || !chat || !isZundraAgent(agent) || !draft.startsWith("@")) return false;
    const workers = workersIn(chat.turns.at(-1)?.items);
    const worker = workers.find(({ mention }) => draft.startsWith(`${mention} `));
    if (!worker) return false;

    const text = draft.slice(worker.mention.length).trim();
    const refuse = (key: string) => notices.setNotice(translate(key), true);
    if (!text) refuse("agentTasks.messagePlaceholder");
    else if (attachments.length > 0) refuse("local.worker.attachments");
    else {
      try {
        await action(chat.id, worker.id, "message", text);
        composer.complete(capture);
      } catch (error) {
        if (composer.isCurrent(capture)) notices.notifyError(error);
      }
    }
    return true;
  }
}

/** Those of the turn, at any depth, with the text that stands for each. */
function workersIn(items: readonly TurnItem[] = []): { id: string; mention: string }[] {
  return items.flatMap(({ type, threadId: id, name = "Worker", items: inner }) => {
    const mention = formatMention(`agent:${name}#${id?.slice(0, 8)}`);
    const own = type === "collaborationAgent" && id ? [{ id, mention }] : [];
    return [...own, ...workersIn(inner)];
  });
}
