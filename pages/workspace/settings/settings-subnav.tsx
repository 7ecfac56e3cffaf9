import { useId } from "react";
import { turnTabs } from "../kit/turn-tabs.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

export interface SubnavItem {
  view: string;
  labelKey: string;
}

interface SettingsSubnavProps {
  items: readonly SubnavItem[];
  /** The view that shows. */
  active: string;
  /** Without it, a view is a place of the settings that links can name. */
  onChange?: (view: string) => void;
  /** What the tabs change. */
  panelId?: string;
}

export const settingsPanelId = "settings-view-panel";

/** Leads to the views of a page that has several. */
export function SettingsSubnav({ items, active, panelId, ...props }: SettingsSubnavProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const id = useId();
  const onChange = props.onChange ?? ((settingsTab) => store.ui.setUi({ settingsTab }));
  return (
    <div className="segmented settings-subnav" role="tablist" aria-label={t("settings.sections")}>
      {items.map(({ view, labelKey }) => (
        <button
          key={view}
          id={`${id}${view}`}
          type="button"
          role="tab"
          data-settings-view={view}
          aria-selected={view === active}
          aria-controls={panelId ?? settingsPanelId}
          tabIndex={view === active ? 0 : -1}
          onKeyDown={turnTabs}
          onClick={() => onChange(view)}
        >
          <span className="segmented-label">{t(labelKey)}</span>
        </button>
      ))}
    </div>
  );
}
