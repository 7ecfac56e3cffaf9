import { useTranslation } from "../store/language.tsx";
import { useWorkspaceValue } from "../store/workspace-context.tsx";
import { attentionOf, wantsAttention } from "./attention.ts";

/** A dot on what is folded, while something in it wants the user. */
export function HiddenAttention({ chatIds }: { chatIds: readonly string[] }) {
  const { t } = useTranslation();
  const isWanted = useWorkspaceValue((snapshot) => {
    if (chatIds.length === 0) return false;
    const attention = attentionOf(snapshot);
    return chatIds.some((id) => wantsAttention(attention, id));
  });
  return (
    isWanted && (
      <span className="unread-dot">
        <span className="visually-hidden">{t("sidebar.unread")}</span>
      </span>
    )
  );
}
