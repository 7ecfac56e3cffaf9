import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { activateWebUpdate, useWebUpdate } from "./web-update.ts";

/** Stands in the sidebar while newer pages wait in the browser. */
export function WebUpdateButton({ isBlocked }: { isBlocked: boolean }) {
  const { t } = useTranslation();
  const { isReady } = useWebUpdate();
  if (!isReady || isBlocked) return null;
  return (
    <IconButton
      icon="downloadSolid"
      className="sidebar-update-btn"
      label={t("appUpdate.applyTip")}
      onClick={activateWebUpdate}
    />
  );
}
