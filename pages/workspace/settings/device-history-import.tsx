import { useState } from "react";
import { Card } from "../kit/page-pieces.tsx";
import { SelectButton } from "../kit/select-button.tsx";
import { SettingsRow } from "../kit/settings-rows.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

/** Brings chats that were written before the account had a workspace in the cloud over into it. */
export function DeviceHistoryImport() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const [chats, setChats] = useState<readonly { id: string; title: string }[]>([]);
  const [chosen, choose] = useState<string>();
  const [isWorking, setWorking] = useState(false);
  const [error, setError] = useState("");
  const { deviceHistory, workspaceStorage } = store.api ?? {};
  const { list, copy } = deviceHistory ?? {};
  if (!list || !copy || !workspaceStorage) return null;

  const find = async () => {
    const found = await list();
    setChats(found);
    choose(found[0]?.id);
  };
  const bringOver = async (id: string) => {
    const chatId = await copy(id);
    if (!chatId) return;
    await store.chatList.refreshList();
    store.ui.setUi({ settingsOpen: false });
    await store.chats.selectChat(chatId);
  };
  const press = async () => {
    setWorking(true);
    setError("");
    try {
      await (chosen === undefined ? find() : bringOver(chosen));
    } catch {
      setError(t("history.copyFailed"));
    } finally {
      setWorking(false);
    }
  };
  return (
    <Card>
      <SettingsRow
        title={t("history.previous")}
        description={error}
        control={
          <>
            {chats.length > 0 && (
              <SelectButton
                label={t("history.previous")}
                value={chosen}
                options={chats.map(({ id, title }) => ({ value: id, label: title }))}
                onChange={choose}
              />
            )}
            <button
              type="button"
              className="button"
              disabled={isWorking}
              onClick={() => void press()}
            >
              {t(chosen === undefined ? "history.choose" : "history.copy")}
            </button>
          </>
        }
      />
    </Card>
  );
}
