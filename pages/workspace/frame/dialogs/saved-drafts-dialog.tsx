import type { SavedDraft } from "@zundra/protocol/records/drafts";
import { useEffect, useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { EmptyState } from "../../kit/page-pieces.tsx";
import { TitledDialog } from "../../kit/titled-dialog.tsx";
import { useWorkspaceMenus } from "../../menus/use-workspace-menus.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import "./dialogs.css";

/** Undefined while they are read, null when they can't be. */
function useSavedDrafts(): readonly SavedDraft[] | null | undefined {
  const { store } = useWorkspace();
  const [drafts, setDrafts] = useState<readonly SavedDraft[] | null>();
  useEffect(() => {
    let isOpen = true;
    const read = async () => {
      const found = await store.api?.drafts?.list?.().catch(() => undefined);
      if (isOpen) setDrafts(found ?? null);
    };
    void read();
    return () => {
      isOpen = false;
    };
  }, [store]);
  return drafts;
}

function DraftRow({ draft, onOpen }: { draft: SavedDraft; onOpen: () => void }) {
  const { t } = useTranslation();
  const { title } = useWorkspaceMenus();
  const chat = useWorkspaceValue(({ chats }) => chats.find(({ id }) => id === draft.chatId));
  return (
    <button type="button" className="saved-draft" onClick={onOpen}>
      <Icon name="file" />
      <span className="saved-draft-words">
        <span dir="auto">{draft.text || t("drafts.attachmentsOnly")}</span>
        <small>
          <bdi>{chat ? title(chat) : t("drafts.newChat")}</bdi>
          {draft.attachmentNames.map((name, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- two files may have one name
            <span key={index}>
              {" · "}
              <bdi>{name}</bdi>
            </span>
          ))}
        </small>
      </span>
      <Icon name="chevronRight" />
    </button>
  );
}

function SavedDraftsDialog({ close }: { close: () => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const drafts = useSavedDrafts();
  const [hasFailed, setFailed] = useState(false);
  const open = async ({ owner, key }: SavedDraft) => {
    setFailed(false);
    try {
      await store.api?.drafts?.open?.(owner, key);
      close();
    } catch {
      setFailed(true);
    }
  };
  return (
    <TitledDialog title={t("drafts.title")} message={t("drafts.description")} onClose={close}>
      {(drafts === null || hasFailed) && (
        <p className="prompt-error" role="alert">
          {t("drafts.loadFailed")}
        </p>
      )}
      {drafts === undefined && <output>{t("drafts.loading")}</output>}
      {drafts?.length === 0 && <EmptyState>{t("drafts.empty")}</EmptyState>}
      {drafts && drafts.length > 0 && (
        <div className="saved-drafts">
          {drafts.map((draft) => (
            <DraftRow
              key={`${draft.owner} ${draft.key}`}
              draft={draft}
              onOpen={() => void open(draft)}
            />
          ))}
        </div>
      )}
    </TitledDialog>
  );
}

/** The drafts that were never sent, while the snapshot asks for them. */
export function SavedDraftsHost() {
  const { store } = useWorkspace();
  const isShown = useWorkspaceValue(({ draftsShown }) => draftsShown === true);
  const close = () => store.ui.setUi({ draftsShown: false });
  return isShown ? <SavedDraftsDialog close={close} /> : null;
}
