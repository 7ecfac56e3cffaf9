import type { Translate } from "@zundra/localization/strings";
import type { WayBack } from "@zundra/protocol/records/way-back";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { Callout } from "./callout.tsx";

/** Says what the last step back in the chat has taken, and leads back until the user writes on. */
export function WayBackNotice() {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const { chat, dismissedStep, busy } = snapshot;
  const wayBack = chat?.wayBack;
  const step = wayBack?.redo.at(-1) ?? wayBack?.undo.at(-1);
  if (!wayBack || !step || step.id === dismissedStep) return null;
  const directions = (["undo", "redo"] as const).filter((name) => wayBack[name].length > 0);
  return (
    <Callout
      className="notice"
      buttons={directions.map((direction) => ({
        label: t(`menu.${direction}`),
        onClick: () => {
          if (!busy) void store.turns.bringBack(direction);
        },
      }))}
      onDismiss={() => store.ui.setUi({ dismissedStep: step.id })}
    >
      {noticeText(wayBack, t)}
    </Callout>
  );
}

function noticeText({ undo, redo }: WayBack, t: Translate): string {
  const [back, taken] = [redo.at(-1), undo.at(-1)];
  const { laterMessages = 0, restoredFiles = 0, skippedFiles = [] } = back ?? taken ?? {};
  const parts = [
    back && t("local.restore.back"),
    !back &&
      (laterMessages > 0
        ? t("local.restore.laterRemoved", { count: laterMessages })
        : t("local.restore.answerRemoved")),
    !back && restoredFiles > 0 && t("turn.restoreSuccess", { count: restoredFiles }),
    skippedFiles.length > 0 && `${t("question.skipped")}: ${skippedFiles.join(", ")}`,
  ];
  return parts.filter(Boolean).join(" · ");
}
