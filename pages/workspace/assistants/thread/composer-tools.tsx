import { SendButton } from "../../chat/composer/send-button.tsx";
import { useComposerState } from "../../chat/composer/use-composer-state.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useWorkspaceMenus } from "../../menus/use-workspace-menus.ts";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** What goes with a message to an assistant. It chooses by itself how to answer. */
export function AssistantComposerTools() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { plusMenu } = useWorkspaceMenus();
  const { canAddContext, isBlocked } = useComposerState();
  const mention = t("assistants.im.attachProject");

  /** Goes on after what is written, with a blank between. */
  const append = (text: string) => {
    const { draft } = store.getSnapshot();
    store.composer.setDraft(draft && !/\s$/.test(draft) ? `${draft} ${text}` : draft + text);
    requestAnimationFrame(focusPrompt);
  };
  return (
    <div className="composer-tools">
      <IconButton
        icon="plus"
        label={t("composer.add")}
        className="plus-button"
        aria-haspopup="menu"
        aria-expanded={false}
        disabled={!canAddContext}
        onClick={({ currentTarget }) => plusMenu(currentTarget)}
      />
      <button
        type="button"
        className="icon-button im-mention"
        aria-label={mention}
        data-tooltip={mention}
        disabled={isBlocked}
        onClick={() => append("@")}
      >
        <span aria-hidden="true">@</span>
      </button>
      <IconButton
        icon="clock"
        label={t("assistants.im.createReminder")}
        disabled={isBlocked}
        onClick={() => append(t("assistants.im.reminderStarter"))}
      />
      <span className="composer-room" />
      <SendButton />
    </div>
  );
}
