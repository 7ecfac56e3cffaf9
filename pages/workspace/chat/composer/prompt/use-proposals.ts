import { isChatActive } from "@zundra/protocol/chat-list";
import { textMentions } from "@zundra/protocol/mentions";
import { useEffect, useRef, useState } from "react";
import type { MentionItem } from "../../mentions/mention-items.ts";
import { isAssistantChat } from "../../../facts/models/models.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { browsed, type MentionChoice, mentionChoice, typedMention } from "./mention-choice.ts";
import { type SlashCommand, slashCommandsFor, slashQueryOf } from "./slash-commands.ts";
import type { DraftField } from "./use-draft-field.ts";

/** Attaches what a mention stands for, also when the user cuts it out and pastes it elsewhere. */
function useKeptMentions(draft: string) {
  const { store } = useWorkspace();
  const kept = useRef(new Map<string, NonNullable<MentionChoice["attach"]>>());

  useEffect(() => {
    const { attachments } = store.getSnapshot();
    for (const [token, { candidate, reference }] of kept.current) {
      const isAttached = attachments.some((entry) => entry.reference?.token === token);
      if (isAttached || !textMentions(draft, token)) continue;
      void store.composer.addContextReference(candidate, reference);
    }
  }, [store, draft]);

  return (choice: NonNullable<MentionChoice["attach"]>, isInText: boolean) => {
    if (isInText) kept.current.set(choice.reference.token, choice);
    void store.composer.addContextReference(choice.candidate, choice.reference);
  };
}

/** What can be proposed for the text as it stands, and what choosing it does. */
export function useProposals({ field, draft, caret, write }: DraftField) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const isBusy = useWorkspaceValue(({ chat }) => chat !== null && isChatActive(chat));
  const attach = useKeptMentions(draft);
  /** The text for which the user wants no proposals. */
  const [dismissed, setDismissed] = useState<string>();
  if (dismissed !== undefined && dismissed !== draft) setDismissed(undefined);

  const isOpen = dismissed !== draft;
  const isAssistants = useWorkspaceValue(isAssistantChat);
  const query = isOpen && !isAssistants ? slashQueryOf(draft) : undefined;
  const commands =
    query === undefined ? [] : slashCommandsFor(query, { t, api: store.api, isBusy });
  const isMention = isOpen && query === undefined;
  const mention = isMention ? typedMention(draft, Math.min(caret, draft.length)) : undefined;

  const dismiss = () => setDismissed(store.getSnapshot().draft);

  const pickCommand = ({ id, workflow }: SlashCommand) => {
    if (workflow) {
      write("", [0, draft.length]);
      store.agents.setWorkflowMode(workflow);
    } else store.sending.runSlashCommand(`/${id}`).catch(store.notices.notifyError);
    field.current?.focus({ preventScroll: true });
  };

  const pickMention = (item: MentionItem, isBrowsing: boolean) => {
    if (!mention) return;
    const { query, start, end } = mention;
    if (isBrowsing && item.kind === "folder") {
      write(browsed(item), [start, end]);
      return;
    }
    const choice = mentionChoice(item, query);
    const hasBlank = choice.text.endsWith(" ") && draft[end] === " ";
    write(choice.text, [start, hasBlank ? end + 1 : end]);
    dismiss();
    if (choice.attach) attach(choice.attach, choice.text !== "");
    if (item.kind === "attach-action") void store.composer.attachFiles();
  };

  const slash = commands.length > 0 ? commands : undefined;
  return { slash, mention, dismiss, pickCommand, pickMention };
}
