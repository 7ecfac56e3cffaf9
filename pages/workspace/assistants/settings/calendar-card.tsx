import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useBusyAction } from "../../kit/busy-action.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import type { MenuRow } from "../../kit/menus/menu-items.ts";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AssistantBrandLogo } from "../reach/brand-logo.tsx";
import { openOutside } from "../reach/open-outside.ts";
import { useCalendarFeed } from "./calendar-feed.ts";

const webcal = (url: string) => url.replace(/^https:/, "webcal:");

/** How each calendar program is told of a feed. */
const calendars: readonly (readonly [nameKey: string, addressFor: (url: string) => string])[] = [
  ["mates.calendarAppApple", webcal],
  [
    "mates.calendarAppGoogle",
    (url) => `https://calendar.google.com/calendar/r?cid=${encodeURIComponent(webcal(url))}`,
  ],
  [
    "mates.calendarAppOutlook",
    (url) =>
      `https://outlook.live.com/calendar/0/addfromweb?url=${encodeURIComponent(url)}&name=Zundra`,
  ],
];

/** Shows what an assistant has planned in the user's own calendar. */
export function AssistantCalendarCard({ bot }: { bot: PersonalBot }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu, dialog } = useMenuHost();
  const { busy, run } = useBusyAction();
  const feed = useCalendarFeed(bot.id);

  const copy = async () => {
    await navigator.clipboard.writeText(await feed.obtain());
    store.setNotice(t("mates.calendarCopied"));
  };
  const askReset = () =>
    dialog({
      title: t("mates.calendarReset"),
      message: t("mates.calendarResetConfirm"),
      confirm: t("mates.calendarReset"),
      danger: true,
      submit: feed.reset,
    });
  const items = (): MenuRow[] => [
    {
      id: "mates:calendar-copy",
      label: t("mates.calendarCopy"),
      icon: "copy",
      action: () => void run(copy),
    },
    ...(feed.isAvailable
      ? ([
          { separator: true },
          {
            id: "mates:calendar-reset",
            label: t("mates.calendarReset"),
            icon: "refresh",
            tone: "danger",
            action: askReset,
          },
        ] as const)
      : []),
  ];

  return (
    <SettingsRow
      id="mates-calendar"
      icon={<AssistantBrandLogo brand="appleCalendar" />}
      title={t("mates.calendarTitle")}
      description={t("mates.calendarDesc")}
      control={
        <IconButton
          icon="more"
          label={t("chatMenu.more")}
          aria-haspopup="menu"
          aria-expanded="false"
          disabled={busy}
          onClick={(event) => openMenu(event.currentTarget, items, false, true)}
        />
      }
    >
      <div className="calendar-buttons">
        {calendars.map(([nameKey, addressFor]) => (
          <button
            key={nameKey}
            type="button"
            className="button"
            disabled={busy}
            onClick={() =>
              void run(async () => openOutside(store, addressFor(await feed.obtain())))
            }
          >
            {t(nameKey)}
          </button>
        ))}
      </div>
      {feed.hasFailed && (
        <p className="reach-error" role="alert">
          {t("mates.verifyFailed")}
        </p>
      )}
    </SettingsRow>
  );
}
