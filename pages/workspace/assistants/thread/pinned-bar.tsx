import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useMemo } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { useThreadActions } from "./conversation-context.ts";
import { turnSummary } from "./messages/message-texts.ts";
import { useOfChat } from "./use-of-chat.ts";

const noTurns: readonly TurnRecord[] = [];
const first = { index: 0 };

/** Those of the open chat; the oldest comes first. */
export function usePinnedTurns(): readonly TurnRecord[] {
  const turns = useWorkspaceValue(({ chat }) => chat?.turns ?? noTurns);
  return useMemo(() => turns.filter(({ pinned }) => pinned), [turns]);
}

/** One pinned message at a time: each press leads there, and shows the next one. */
export function AssistantPinnedBar() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { jumpToTurn } = useThreadActions();
  const pinned = usePinnedTurns();
  const [{ index }, change] = useOfChat(
    useWorkspaceValue(({ chat }) => chat?.id),
    first,
  );
  const place = index % Math.max(1, pinned.length);
  const turn = pinned[place];
  if (!turn) return null;
  const count = pinned.length > 1 ? ` · ${place + 1}/${pinned.length}` : "";
  return (
    <div className="im-pinned">
      <button
        type="button"
        onClick={() => {
          jumpToTurn(turn.id);
          change({ index: place + 1 });
        }}
      >
        <Icon name="pin" />
        <span>{t("assistants.im.pinned") + count}</span>
        <span dir="auto">{turnSummary(turn)}</span>
      </button>
      <IconButton
        icon="x"
        label={t("assistants.im.unpin")}
        onClick={() => void store.turns.pinTurn(turn.id, false)}
      />
    </div>
  );
}
