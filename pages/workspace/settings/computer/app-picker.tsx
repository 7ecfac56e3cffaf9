import type { ComputerApp } from "@zundra/protocol/records/computer";
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { AnchoredPopover } from "../../kit/anchored-popover.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { ComputerAppIcon } from "./app-icon.tsx";
import { choicesOf } from "./computer-apps.ts";
import type { ComputerSettingsView } from "./use-computer-settings.ts";

interface AppPickerProps {
  settings: ComputerSettingsView;
  trigger: RefObject<HTMLButtonElement | null>;
  close: (givesFocusBack: boolean) => void;
}

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };
const optionId = (place: number) => `computer-app-${place}`;

/** Chooses an application to block: one that is open or installed, or one whose name is typed. */
export function AppPicker({ settings, trigger, close }: AppPickerProps) {
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  const [search, setSearch] = useState("");
  const [active, setActive] = useState(0);
  const { apps, blocked, areAppsRead, block, pick } = settings;
  const { running, installed } = choicesOf(apps, blocked, search);
  const all = [...running, ...installed];
  const typed = search.trim();
  const shown = all.length === 0 && typed ? [{ name: typed }] : all;

  useLayoutEffect(() => {
    document.getElementById(optionId(active))?.scrollIntoView({ block: "nearest" });
  }, [active]);
  const look = (text: string) => {
    setSearch(text);
    setActive(0);
  };
  const choose = (app: ComputerApp) => {
    close(true);
    block(app);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = steps[event.key];
    if (event.nativeEvent.isComposing || (!step && event.key !== "Enter")) return;
    event.preventDefault();
    const app = shown[active];
    if (!step && app) choose(app);
    if (step && shown.length > 0) setActive((active + step + shown.length) % shown.length);
  };
  const optionOf = (app: ComputerApp, place: number) => (
    <button
      key={app.path ?? app.name}
      id={optionId(place)}
      type="button"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it has an icon
      role="option"
      className="menu-item"
      tabIndex={-1}
      aria-selected={place === active}
      onPointerMove={() => setActive(place)}
      onClick={() => choose(app)}
    >
      {all.length > 0 && <ComputerAppIcon name={app.name} icon={app.iconDataUrl} size={16} />}
      <span className="menu-text">
        <span className="menu-label">
          {all.length > 0 ? app.name : `${t("computer.addBlockedApp")} “${app.name}”`}
        </span>
      </span>
    </button>
  );
  const groupOf = (titleKey: string, members: readonly ComputerApp[], from: number) =>
    members.length > 0 && (
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a field set can't be in a list
      <div role="group" aria-label={t(titleKey)}>
        <div className="menu-heading" aria-hidden="true">
          {t(titleKey)}
        </div>
        {members.map((app, place) => optionOf(app, from + place))}
      </div>
    );
  return (
    <AnchoredPopover
      trigger={trigger}
      label={t("computer.addAppAction")}
      className="popover app-picker"
      close={close}
    >
      <div className="app-picker-search">
        <Icon name="search" />
        <input
          ref={field}
          role="combobox"
          aria-expanded="true"
          aria-controls="computer-apps"
          aria-activedescendant={shown.length > 0 ? optionId(active) : undefined}
          aria-label={t("computer.searchAppsPlaceholder")}
          placeholder={t("computer.searchAppsPlaceholder")}
          value={search}
          onChange={(event) => look(event.target.value)}
          onKeyDown={onKeyDown}
        />
        {typed && (
          <IconButton
            icon="x"
            label={t("general.clearInput")}
            onClick={() => {
              look("");
              field.current?.focus();
            }}
          />
        )}
      </div>
      <div
        id="computer-apps"
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- its rows are more than texts
        role="listbox"
        className="menu-scroll"
        aria-label={t("computer.addAppAction")}
        aria-busy={!areAppsRead}
      >
        {groupOf("computer.openNowSection", running, 0)}
        {groupOf("computer.installedAppsSection", installed, running.length)}
        {all.length === 0 && shown.map(optionOf)}
      </div>
      {shown.length === 0 && (
        <p className="app-picker-empty">
          {t(areAppsRead ? "computer.noMatchingApps" : "tools.loading")}
        </p>
      )}
      <hr className="menu-separator" />
      <button
        type="button"
        className="menu-item"
        onClick={() => {
          close(true);
          void pick();
        }}
      >
        <Icon name="folder" />
        <span className="menu-text">
          <span className="menu-label">{t("computer.chooseFromApplications")}</span>
        </span>
      </button>
    </AnchoredPopover>
  );
}
