import { isChatActive } from "@zundra/protocol/chat-list";
import { isRecord, recordsIn } from "@zundra/protocol/values";
import { useEffect, useState } from "react";
import { useTranslation } from "../../../store/language.tsx";
import { comingChatId } from "../../../store/sending/outgoing.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";

interface Conflict {
  chatId: string;
  paths: string[];
  branchRevision: unknown;
  headRevision: unknown;
}

function readConflict(chatId: string, answer: unknown): Conflict | undefined {
  if (!isRecord(answer)) return undefined;
  const { files, branchRevision, headRevision } = answer;
  const paths = recordsIn(files).map(({ path }) => String(path));
  return paths.length > 0 ? { chatId, paths, branchRevision, headRevision } : undefined;
}

/** What the chat changed was kept apart from the project, which others have changed too. */
function useConflict() {
  const { store, snapshot } = useWorkspace();
  const { chat } = snapshot;
  const { workspaceConflict } = store.api?.chats ?? {};
  const [conflict, setConflict] = useState<Conflict>();
  const id = chat?.id;
  const place = chat && `${chat.id} ${chat.status} ${chat.turnCount ?? chat.turns.length}`;
  const [askedAt, setAskedAt] = useState<string | null>();
  if (askedAt !== place) {
    setAskedAt(place);
    setConflict(undefined);
  }
  useEffect(() => {
    if (!id || id === comingChatId || !place || !workspaceConflict) return undefined;
    let isShown = true;
    workspaceConflict(id).then(
      (answer) => isShown && setConflict(readConflict(id, answer)),
      () => undefined,
    );
    return () => {
      isShown = false;
    };
  }, [workspaceConflict, id, place]);
  return [conflict, setConflict] as const;
}

const choices = ["preview", "conversation", "project", "copy"] as const;

export function CloudConflictNotice() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [conflict, setConflict] = useConflict();
  const [isBusy, setBusy] = useState(false);
  const { chat } = snapshot;
  if (!conflict || chat?.id !== conflict.chatId) return null;
  const { chatId, paths, branchRevision, headRevision } = conflict;

  const settle = async (choice: (typeof choices)[number]) => {
    const { resolveWorkspaceConflict, send } = store.api?.chats ?? {};
    setBusy(true);
    try {
      const resolution = { choice, branchRevision, headRevision };
      const answer = await resolveWorkspaceConflict?.(chatId, resolution);
      if (choice === "preview") await send?.(chatId, t("cloudConflict.prompt"), []);
      else if (store.getSnapshot().selected === chatId) {
        setConflict(undefined);
        const path = isRecord(answer) && answer.copyRoot;
        if (typeof path === "string" && path) {
          const text = t("cloudConflict.copySaved", { path });
          store.notices.setNotice(text, false, undefined, "success");
        }
      }
    } catch (error) {
      store.notices.setNotice(store.notices.friendlyError(error), true);
    }
    setBusy(false);
  };
  return (
    <output className="composer-status is-call">
      <span data-tooltip={paths.join("\n")}>
        {t("cloudConflict.saved", { count: paths.length })}
      </span>
      {choices.map((choice) => (
        <button
          key={choice}
          type="button"
          className="button"
          disabled={isBusy || isChatActive(chat)}
          onClick={() => void settle(choice)}
        >
          {t(`cloudConflict.${choice}`)}
        </button>
      ))}
    </output>
  );
}
