import type { PersonalBot } from "@zundra/protocol/records/assistants";
import {
  useAssistants,
  usePersonalBotsApi,
  useSignedInUid,
} from "../../kit/assistants/assistants-context.ts";
import { inboxAddress } from "../../facts/assistant-words.ts";
import { useBusyAction } from "../../kit/busy-action.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import type { MenuRow } from "../../kit/menus/menu-items.ts";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AssistantEntitlementBanner } from "../entitlement-banner.tsx";
import { InboxHandleButton } from "../reach/inbox-button.tsx";
import { AssistantCalendarCard } from "./calendar-card.tsx";
import { MessagingChannels } from "./messaging.tsx";
import { Monitors } from "./monitors.tsx";
import "./assistants-settings.css";
import "../editor/editor.css";

/** How the account's assistants are reached from outside. The chief of staff answers for all. */
export function AssistantsSettings() {
  const { bots, chiefFailed } = useAssistants();
  const chief = bots.find(({ roleKind }) => roleKind === "chief-of-staff") ?? bots[0];
  return chief && !chiefFailed ? <Reach key={chief.id} bot={chief} /> : <NoChief />;
}

function Reach({ bot }: { bot: PersonalBot }) {
  const { t } = useTranslation();
  return (
    <>
      <SettingsGroup title={t("mates.sectionReach")}>
        <Card>
          <InboxRow bot={bot} />
          <MessagingChannels bot={bot} />
        </Card>
      </SettingsGroup>
      <SettingsGroup title={t("mates.sectionCalendar")}>
        <Card>
          <AssistantCalendarCard bot={bot} />
          <Monitors bot={bot} />
        </Card>
      </SettingsGroup>
    </>
  );
}

function InboxRow({ bot }: { bot: PersonalBot }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { refresh } = useAssistants();
  const { busy, run } = useBusyAction();
  const api = usePersonalBotsApi();
  const hasAddress = inboxAddress(bot.inboundEmailAlias ?? "") !== "";

  const addToContacts = async () => {
    const card = await api?.contactCard?.(bot.id);
    if (!card) return;
    if (store.api?.app?.saveContactCard) {
      await store.api.app.saveContactCard(bot.name, card.vcard);
    } else saveFile(card.name, new Blob([card.vcard], { type: "text/vcard;charset=utf-8" }));
    store.setNotice(t("mates.contactSaved"));
  };
  const items: MenuRow[] = [
    {
      id: "mates:add-contact",
      icon: "userPlus",
      label: t("mates.saveContact"),
      action: () => void run(addToContacts),
    },
  ];
  const inbox = (
    <InboxHandleButton
      bot={bot}
      trigger={t("mates.claimInboxTrigger")}
      onClaimed={() => void refresh()}
    />
  );
  return (
    <SettingsRow
      icon={<Icon name="mail" />}
      title={t("assistants.inboxClaimTitle")}
      description={t("mates.inboxDesc")}
      control={
        hasAddress && (
          <>
            {inbox}
            <IconButton
              icon="more"
              label={t("chatMenu.more")}
              aria-haspopup="menu"
              aria-expanded="false"
              disabled={busy}
              onClick={(event) => openMenu(event.currentTarget, items, false, true)}
            />
          </>
        )
      }
    >
      {!hasAddress && inbox}
    </SettingsRow>
  );
}

/** For a browser without the program. */
function saveFile(name: string, file: Blob): void {
  const address = URL.createObjectURL(file);
  Object.assign(document.createElement("a"), { href: address, download: name }).click();
  setTimeout(() => URL.revokeObjectURL(address), 1500);
}

/** Says why there is nobody to reach, and leads on. */
function NoChief() {
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const { loadedUid, listFailed, chiefFailed, refresh } = useAssistants();
  const { busy, run } = useBusyAction();
  const hasFailed = listFailed || chiefFailed;
  if (api && loadedUid !== uid && !hasFailed) return <output>{t("tools.loading")}</output>;

  const restore = async () => {
    await api?.chief?.({ restore: true }).catch(() => {
      throw new Error(t("assistants.restoreFailed"));
    });
    await refresh();
  };
  const reason = listFailed
    ? t("ui.40bcf116d641")
    : t(chiefFailed ? "assistants.restoreFailed" : "connectors.assistantRequired");
  return (
    <div className="no-chief">
      <output>{reason}</output>
      {!hasFailed && <AssistantEntitlementBanner />}
      <button
        type="button"
        className="button"
        disabled={busy || !api}
        onClick={() => void run(restore)}
      >
        {t(hasFailed ? "common.retry" : "connectors.setup")}
      </button>
    </div>
  );
}
