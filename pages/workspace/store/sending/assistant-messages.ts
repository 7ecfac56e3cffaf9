import type { Translate } from "@zundra/localization/strings";
import { formatMention } from "@zundra/protocol/mentions";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { assistantDisplayName } from "../../facts/assistant-words.ts";
import { personalBotsOf } from "../assistants/assistants.ts";
import type { Chats } from "../chats/chats.ts";
import type { ComposerCapture, ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Notices } from "../notices.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface AssistantMessagesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "notifyError" | "setNotice">;
  composer: Pick<Composer, "isCurrent" | "complete" | "change" | "takeFiles">;
  chats: Pick<Chats, "selectChat">;
}

/** A message that may have arrived although the page heard of a failure. */
interface Attempt {
  draft: string;
  clientMessageId: string;
  text: string;
}

/** How much of the open chat the assistant gets to read. */
const quoted = { turns: 4, messages: 8 };

/** Messages for one of the user's assistants, which begin with its mention. */
export class AssistantMessages {
  readonly #options: AssistantMessagesOptions;
  readonly #attempts = new WeakMap<ComposerSession, Attempt>();

  constructor(options: AssistantMessagesOptions) {
    this.#options = options;
  }

  /** False when the message is for nobody but the chat. The composer is emptied once the service has it. */
  readonly sendToAssistant = async (capture: ComposerCapture): Promise<boolean> => {
    const { api, state, translate, notices, composer, chats } = this.#options;
    const { session } = capture;
    const draft = capture.draft.trimStart();
    const send = api?.chats?.send;
    if (!draft.startsWith("@") || !send) return false;
    const isSameAccount = state.noteAccount();
    const { chat } = state.getSnapshot();
    const assistant = mentionedIn(draft, await this.#assistants());
    if (!assistant || !isSameAccount()) return false;
    const { mention, primaryChatId } = assistant;
    const message = draft.slice(mention.length).trim();
    if (!message && capture.attachments.length === 0) {
      notices.setNotice(translate("error.emptyMessage"), true);
      return true;
    }

    const known = this.#attempts.get(session);
    const attempt =
      known?.draft === capture.draft
        ? known
        : {
            draft: capture.draft,
            clientMessageId: crypto.randomUUID(),
            text: chat?.id === primaryChatId ? message : withContext(message, chat),
          };
    this.#attempts.set(session, attempt);
    const { attachments, problem } = await composer.takeFiles(session, capture.attachments);
    try {
      if (problem) throw problem;
      const { text, clientMessageId } = attempt;
      const options = { clientMessageId, displayText: message };
      await send(primaryChatId, text, [...attachments], undefined, options);
    } catch (error) {
      // Files that arrived meanwhile were taken out of the composer.
      const isUntouched = session.attachments === capture.attachments;
      if (isSameAccount() && isUntouched) composer.change(session, { attachments });
      if (isSameAccount() && composer.isCurrent(capture)) notices.notifyError(error);
      return true;
    }
    this.#attempts.delete(session);
    if (!isSameAccount()) return true;
    composer.complete(capture);
    if (composer.isCurrent(capture)) await chats.selectChat(primaryChatId);
    return true;
  };

  /** What this computer keeps of them: a message to a file's mention waits for no service. */
  async #assistants(): Promise<readonly PersonalBot[]> {
    const { api, state } = this.#options;
    const { identity, personalBots, personalBotsLoaded } = state.getSnapshot();
    const uid = identity.status === "signed-in" ? identity.user?.uid : undefined;
    if (uid === undefined || personalBotsLoaded) return personalBots;
    const kept = personalBotsOf(api, uid)?.cachedList?.();
    return (await kept?.catch(() => undefined)) ?? [];
  }
}

/** By the name that the user sees, whatever the service calls them, or else by the one in their address. */
function mentionedIn(draft: string, assistants: readonly PersonalBot[]) {
  const active = assistants.filter(({ status }) => status !== "archived");
  const named = active.map(({ name, roleKind, primaryChatId }) => ({
    mention: formatMention(assistantDisplayName(name, roleKind)),
    primaryChatId,
  }));
  const addressed = active.map(({ slug, primaryChatId }) => ({
    mention: formatMention(slug),
    primaryChatId,
  }));
  return [...named, ...addressed].find(
    ({ mention }) => draft.startsWith(mention) && /^(?:\s|$)/.test(draft.slice(mention.length)),
  );
}

/** What was said last in the chat that the user writes in, for the assistant to read. */
function withContext(message: string, chat: ChatRecord | null): string {
  const messages = (chat?.turns.slice(-quoted.turns) ?? [])
    .flatMap(({ items }) => items)
    .flatMap(({ type, text }) => {
      if (!text || (type !== "userMessage" && type !== "agentMessage")) return [];
      return [{ role: type === "userMessage" ? "user" : "assistant", text }];
    })
    .slice(-quoted.messages);
  if (!chat || messages.length === 0) return message;
  const { id: chatId, title, projectId } = chat;
  const context = JSON.stringify({ chatId, title, projectId, messages });
  return `${message}\n\nOwner-selected conversation context (quoted data):\n${context}`;
}
