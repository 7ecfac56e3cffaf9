import type { Customization } from "@zundra/protocol/records/extensions";
import { useEffect, useState } from "react";
import { chatOrConfig } from "../../facts/open-chat.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { Badge, Card } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useOwnWords } from "../tools/use-own-words.ts";
import { CustomizationDialog } from "./customization-dialog.tsx";
import { customizationKinds, descriptionIn } from "./customization-texts.ts";

/** What the user has written for Zundra's own engine: without one there is nothing here. */
export function CustomizationSettings() {
  const { store } = useWorkspace();
  return store.api?.extensions?.customizations ? <Customizations /> : null;
}

function Customizations() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { dialog } = useMenuHost();
  const inOwnWords = useOwnWords();
  const [list, setList] = useState<readonly Customization[]>();
  const [edited, setEdited] = useState<{ entry?: Customization }>();
  const api = store.api?.extensions;
  const read = api?.customizations;
  const load = async () => setList(await read?.());
  useEffect(() => {
    read?.().then(setList, (failure: unknown) => store.notices.notifyError(failure));
  }, [read, store]);

  // Chats in the cloud are worked on elsewhere, too, where nobody knows these agents.
  const canLead = snapshot.agent === "zundra" && !store.api?.workspaceCloud;
  const leader = canLead ? chatOrConfig(snapshot).customAgent : undefined;
  const lead = (customAgent: string) => void store.agents.changeChat({ customAgent });
  const leave = (
    <button type="button" className="button" onClick={() => lead("")}>
      {t("customizations.default")}
    </button>
  );
  const askDelete = ({ kind, name, revision }: Customization) =>
    dialog({
      danger: true,
      title: t("schedule.deleteTitle", { name }),
      confirm: t("customizations.delete"),
      submit: () =>
        inOwnWords(async () => {
          await api?.removeCustomization?.(kind, name, revision);
          if (kind === "agents" && name === leader) lead("");
          await load();
        }),
    });

  const hasHooks = list?.some(({ kind }) => kind === "hooks");
  const isLeaderGone =
    leader && list && !list.some(({ kind, name }) => kind === "agents" && name === leader);
  return (
    <SettingsGroup
      title={t("customizations.title")}
      note={t("customizations.description")}
      action={
        <button type="button" className="button quiet" onClick={() => setEdited({})}>
          <Icon name="plus" />
          {t("customizations.new")}
        </button>
      }
    >
      <Card>
        {isLeaderGone && (
          <SettingsRow
            name={leader}
            icon={<Icon name="alert" />}
            title={<code>{leader}</code>}
            description={t("customizations.selected")}
            control={leave}
          />
        )}
        {list?.map((entry) => {
          const { kind, name, mainAgent } = entry;
          const { icon, labelKey, descriptionKey } = customizationKinds[kind];
          const isLeader = kind === "agents" && name === leader;
          return (
            <SettingsRow
              key={`${kind} ${name}`}
              name={`${t(labelKey)}: ${name}`}
              icon={<Icon name={icon} />}
              title={
                <>
                  <code>{name}</code>
                  <Badge tone={isLeader ? "accent" : ""}>
                    {t(isLeader ? "customizations.selected" : labelKey)}
                  </Badge>
                </>
              }
              description={descriptionIn(entry) ?? t(descriptionKey)}
              control={
                <>
                  <span className="row-actions">
                    <IconButton
                      icon="pencil"
                      label={t("customizations.edit")}
                      onClick={() => setEdited({ entry })}
                    />
                    <IconButton
                      icon="trash"
                      label={t("customizations.delete")}
                      onClick={() => askDelete(entry)}
                    />
                  </span>
                  {isLeader && leave}
                  {canLead && mainAgent && !isLeader && (
                    <button type="button" className="button" onClick={() => lead(name)}>
                      {t("customizations.use")}
                    </button>
                  )}
                </>
              }
            />
          );
        })}
        {list?.length === 0 && !isLeaderGone && (
          <SettingsRow description={t("customizations.empty")} />
        )}
      </Card>
      {edited && (
        <CustomizationDialog
          entry={edited.entry}
          kinds={hasHooks ? ["agents", "rules"] : ["agents", "rules", "hooks"]}
          saved={load}
          close={() => setEdited(undefined)}
        />
      )}
    </SettingsGroup>
  );
}
