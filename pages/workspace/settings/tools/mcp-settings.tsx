import type {
  ExtensionsSnapshot,
  ManagedToolServer,
  WaitingServer,
} from "@zundra/protocol/records/extensions";
import { type ReactNode, useState } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { Badge, Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { isWebClient } from "../../store/page/is-web-client.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { InventoryProblems } from "./inventory-problems.tsx";
import { McpServerDialog } from "./server-dialog.tsx";
import {
  connectorBadge,
  isOn,
  needsProgram,
  needsSignIn,
  serverText,
  type ServerView,
  shownServers,
} from "./server-view.ts";
import { useConnect } from "./use-connect.ts";
import { useExtensionsInventory } from "./use-extensions-inventory.ts";
import "./tools.css";

/** The tool servers of all agents. */
export function McpSettings() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const list = useExtensionsInventory("new");
  const [dialog, setDialog] = useState<{ server?: ManagedToolServer; waiting?: WaitingServer }>();
  const edit = (server: ManagedToolServer) => setDialog({ server });
  const onToken = list?.transport === "cloud" ? edit : undefined;
  const { connectors, custom } = list ? shownServers(list) : { connectors: [], custom: [] };
  return (
    <>
      <InventoryProblems />
      {connectors.length > 0 && (
        <SettingsGroup title={t("mcp.connectorsTitle")} note={t("mcp.connectorsNote")}>
          <Card>
            {connectors.map(({ connector, ...server }) => {
              const badge = connectorBadge(server, t);
              const isAway =
                list !== undefined && needsProgram(connector, list, isWebClient(store));
              return (
                <ServerRow
                  key={server.name}
                  server={server}
                  name={t(connector.titleKey)}
                  icon={connector.icon as IconName}
                  title={
                    <>
                      {t(connector.titleKey)}
                      {badge && <Badge tone="success">{badge}</Badge>}
                    </>
                  }
                  description={t(isAway ? "ui.de3ad720b6cc" : connector.descKey)}
                  isAway={isAway}
                  onToken={onToken}
                />
              );
            })}
          </Card>
        </SettingsGroup>
      )}
      <SettingsGroup
        title={t("tools.mcpTitle")}
        action={
          <button type="button" className="button quiet" onClick={() => setDialog({})}>
            <Icon name="plus" />
            {t("tools.addMcp")}
          </button>
        }
      >
        <Card>
          {custom.map((server) => (
            <ServerRow
              key={server.name}
              server={server}
              name={server.name}
              icon="mcp"
              title={<code>{server.name}</code>}
              description={serverText(server, t)}
              waiting={list?.waitingMcp?.find(({ name }) => name === server.name)}
              onToken={onToken}
              onEdit={edit}
              onFill={(waiting) => setDialog({ waiting })}
            />
          ))}
          {custom.length === 0 && <NoServer isLoading={!list} />}
        </Card>
      </SettingsGroup>
      {dialog && <McpServerDialog {...dialog} close={() => setDialog(undefined)} />}
    </>
  );
}

function NoServer({ isLoading }: { isLoading: boolean }) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const isWaiting = isLoading && !snapshot.extensionsError;
  return (
    <SettingsRow
      icon={isWaiting && <span className="spinner" />}
      description={t(isWaiting ? "tools.loading" : "tools.mcpEmpty")}
    />
  );
}

interface ServerRowProps {
  server: ServerView;
  /** As it is read out. */
  name: string;
  icon: IconName;
  title: ReactNode;
  description: string;
  /** It can't be used from here. */
  isAway?: boolean;
  /** Asks for a token, where nobody can sign in with a browser. */
  onToken?: ((saved: ManagedToolServer) => void) | undefined;
  /** Without it, the server can only be switched on and off. */
  onEdit?: (saved: ManagedToolServer) => void;
  /** A plugin has left places in it for the user to fill. */
  waiting?: WaitingServer | undefined;
  onFill?: (waiting: WaitingServer) => void;
}

function ServerRow(props: ServerRowProps) {
  const { server, name, icon, title, isAway = false, onToken, onEdit, waiting, onFill } = props;
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { busy, connect } = useConnect();
  const { saved } = server;
  const description = waiting
    ? t("local.plugin.needs", { names: waiting.needs.join(", ") })
    : props.description;
  const api = store.api?.extensions;
  const turn = (enabled: boolean) =>
    store.extensions.change(
      (list) => withServer(list, server.name, enabled),
      () => api?.setMcpEnabled?.(server.name, enabled),
    );
  const remove = () =>
    store.extensions.change(
      (list) => withoutServer(list, server.name),
      () => api?.removeMcp?.(server.name),
    );
  return (
    <SettingsRow
      name={name}
      isInactive={!isOn(server) || waiting !== undefined}
      icon={<Icon name={icon} />}
      title={title}
      description={description}
      control={
        <>
          {needsSignIn(server) && !isAway && (
            <button
              type="button"
              className="button"
              disabled={busy}
              onClick={() => (saved?.url && onToken ? onToken(saved) : connect(server.name))}
            >
              {t("common.connect")}
            </button>
          )}
          {saved && onEdit && (
            <span className="row-actions">
              <IconButton icon="pencil" label={t("common.edit")} onClick={() => onEdit(saved)} />
              <IconButton icon="trash" label={t("common.remove")} onClick={remove} />
            </span>
          )}
          {waiting ? (
            <button type="button" className="button" onClick={() => onFill?.(waiting)}>
              {t("common.edit")}
            </button>
          ) : saved || !onEdit ? (
            <Switch label={name} checked={isOn(server)} disabled={isAway} onChange={turn} />
          ) : (
            <Badge>{t("tools.configured")}</Badge>
          )}
        </>
      }
    />
  );
}

function withServer(list: ExtensionsSnapshot, name: string, enabled: boolean): ExtensionsSnapshot {
  const saved = list.managedMcp.find((server) => server.name === name);
  const others = list.managedMcp.map((server) =>
    server === saved ? { ...server, enabled } : server,
  );
  // Only what the program offers can be switched on before it is saved.
  const added = {
    name,
    enabled,
    envKeys: [],
    headerKeys: [],
    oauthConnected: false,
    isOffered: true,
  };
  return { ...list, managedMcp: saved ? others : [...others, added] };
}

function withoutServer(list: ExtensionsSnapshot, name: string): ExtensionsSnapshot {
  const others = <Server extends { name: string }>(servers: readonly Server[]) =>
    servers.filter((server) => server.name !== name);
  return {
    ...list,
    managedMcp: others(list.managedMcp),
    mcp: list.mcp && { ...list.mcp, data: others(list.mcp.data) },
  };
}
