import { useState } from "react";
import { DialogActions } from "../../kit/dialog-actions.tsx";
import { TitledDialog } from "../../kit/titled-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";

const longestTicket = 512;

interface ForkRequest {
  shareId: string;
  /** Opens a link with a password. */
  ticket: string;
}

/** What the page was opened for, if somebody came from a shared chat to go on with it. */
function readForkRequest(address: string): ForkRequest | undefined {
  const { searchParams, hash } = new URL(address);
  const shareId = searchParams.get("fork") ?? "";
  const ticket = new URLSearchParams(hash.slice(1)).get("grant") ?? "";
  return /^[0-9a-f]{32}$/.test(shareId) && ticket.length <= longestTicket
    ? { shareId, ticket }
    : undefined;
}

/** Going back, or loading the page again, must not ask anew. */
function forgetForkRequest() {
  const url = new URL(location.href);
  url.searchParams.delete("fork");
  url.hash = "";
  history.replaceState(history.state, "", url);
}

/** Makes a copy of a shared chat in the user's own workspace. */
export function ForkDialog() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const uid = useWorkspaceValue(({ identity }) => identity.user?.uid);
  const [request, setRequest] = useState(() => readForkRequest(location.href));
  const [busy, setBusy] = useState(false);
  const { shares } = store.api ?? {};
  if (!request || !uid || !shares) return null;

  const dismiss = () => {
    forgetForkRequest();
    setRequest(undefined);
  };
  const copy = async () => {
    setBusy(true);
    try {
      const made = await shares.fork?.(request.shareId, request.ticket);
      if (!made) throw new Error("Shared chats can't be copied here.");
      if (store.getSnapshot().identity.user?.uid !== uid) return;
      dismiss();
      await store.chats.selectChat(made.chatId);
    } catch {
      store.setNotice(t("share.forkUnavailable"), true);
    } finally {
      setBusy(false);
    }
  };
  return (
    <TitledDialog
      title={t("share.forkTitle")}
      message={t("share.forkDescription")}
      className="dialog small"
      isBusy={busy}
      onClose={dismiss}
    >
      <DialogActions
        label={t(busy ? "share.forkCreating" : "share.forkConfirm")}
        isBusy={busy}
        cancel={dismiss}
        act={() => void copy()}
      />
    </TitledDialog>
  );
}
