import { useEffect, useState } from "react";
import { Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** Gives or takes back what chats on other devices may do here beyond the folders of projects. */
export function DeviceAccessSetting() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [isGiven, setGiven] = useState<boolean>();
  const uid = snapshot.identity.user?.uid;
  const { consent, setConsent } = store.api?.localBridge ?? {};

  useEffect(() => {
    if (uid !== undefined) consent?.(uid).then(setGiven, store.notices.notifyError);
  }, [store, consent, uid]);

  if (uid === undefined || !setConsent || isGiven === undefined) return null;
  const change = (next: boolean) => {
    setGiven(next);
    setConsent(uid, next).catch((error: unknown) => {
      setGiven(!next);
      store.notices.notifyError(error);
    });
  };
  return (
    <Card>
      <SettingsRow
        title={t("local.device.access")}
        description={t("local.device.accessDetail")}
        control={<Switch label={t("local.device.access")} checked={isGiven} onChange={change} />}
      />
    </Card>
  );
}
