import { useEffect } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AppearanceSettings } from "./appearance-settings.tsx";
import { DeviceAccessSetting } from "./device-access-setting.tsx";
import { LanguageSetting } from "./language-setting.tsx";

export function GeneralSettings() {
  const { store, snapshot } = useWorkspace();
  const isHistory = snapshot.settingsSection === "general-history";

  // Older links look for the archived chats here.
  useEffect(() => {
    if (!isHistory) return;
    store.ui.setUi({ settingsOpen: false, archived: true, pinnedOnly: false, unreadOnly: false });
    store.chatList.refreshList().catch(store.notices.notifyError);
  }, [store, isHistory]);

  return (
    <>
      <LanguageSetting />
      <AppearanceSettings />
      <DeviceAccessSetting />
    </>
  );
}
