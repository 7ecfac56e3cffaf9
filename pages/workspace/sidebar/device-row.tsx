import { memo } from "react";
import { Icon } from "../kit/icons/icon.tsx";
import { useTranslation } from "../store/language.tsx";
import { HiddenAttention } from "./hidden-attention.tsx";
import { rowFrame, type RowProps, useSidebarActions } from "./sidebar-actions.ts";
import type { DeviceRow } from "./sidebar-rows.ts";

/** The heading above the projects of another device. */
export const SidebarDeviceRow = memo(function SidebarDeviceRow(props: RowProps<DeviceRow>) {
  const { row, marks, tabIndex } = props;
  const { key, name, isOnline, isOpen, canFold, hidden } = row;
  const { t } = useTranslation();
  const { toggleDevice } = useSidebarActions();
  const offline = t("general.deviceOffline");
  return (
    <div {...rowFrame(props)} className={`project-heading${marks}`} role="presentation">
      <button
        type="button"
        className="project-toggle project-device-toggle"
        aria-expanded={canFold ? isOpen : undefined}
        tabIndex={tabIndex}
        onClick={() => canFold && toggleDevice(key)}
      >
        <Icon name="laptop" />
        <span className="project-name" dir="auto">
          {name ?? (isOnline ? t("devices.generic") : offline)}
        </span>
        {name && !isOnline && <span className="project-device-sleeping">{offline}</span>}
        {canFold && <Icon name="chevronDown" className="fold" />}
        <HiddenAttention chatIds={hidden} />
      </button>
    </div>
  );
});
