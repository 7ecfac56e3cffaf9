import { isChatActive } from "@zundra/protocol/chat-list";
import { pathBaseName } from "@zundra/protocol/paths";
import { pathDisplayLabel } from "../../../facts/paths/path-labels.ts";
import { modelDisplayName } from "../../../facts/models/models.ts";
import { extractChatArtifacts } from "../../../facts/artifacts/chat-artifacts.ts";
import { artifactItemIcon } from "../../../facts/artifacts/artifact-kinds.ts";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { contextUsageOf } from "./context-usage.ts";
import { ComposerPanel } from "../composer-panel.tsx";
import { openChange } from "../../activity/changes/diff-card.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { OpenChat } from "../../../store/snapshot.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import "./chat-details-panel.css";

const titles = new Map([
  ["context", "ui.a6e600a10fed"],
  ["diff", "canvas.kind.diff"],
]);

interface DetailsProps {
  chat: OpenChat;
}

/** What `chatDetailsPanel` names of the open chat: its context, changes or artifacts. */
export function ChatDetailsPanel() {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const { chat, chatDetailsPanel } = snapshot;
  if (!chat || !chatDetailsPanel) return null;
  return (
    <ComposerPanel
      title={t(titles.get(chatDetailsPanel) ?? "canvas.title")}
      closeLabel={t("ui.edc82d69e76d")}
      onClose={store.ui.closeChatDetails}
    >
      {chatDetailsPanel === "context" && <ContextDetails chat={chat} />}
      {chatDetailsPanel === "diff" && <ChangeDetails chat={chat} />}
      {!titles.has(chatDetailsPanel) && <ArtifactDetails chat={chat} />}
    </ComposerPanel>
  );
}

function ContextDetails({ chat }: DetailsProps) {
  const { t, locale } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const { model, agent, cwd, additionalDirectories = [], turns, turnCount } = chat;
  const usage = contextUsageOf(snapshot);
  const written = new Intl.NumberFormat(locale);
  const canRemove = store.api?.chatDirectories?.remove !== undefined;
  return (
    <dl className="chat-details">
      <dt>{t("model.menuTitle")}</dt>
      <dd>{modelDisplayName(snapshot, model ?? "", agent ?? "zundra")}</dd>
      <dt>{t("ui.a6e600a10fed")}</dt>
      <dd>
        {usage?.state === "known"
          ? `${written.format(usage.used)} / ${written.format(usage.total)} tokens`
          : t("ui.099d3fb9f1e4")}
      </dd>
      <dt>{t("request.scopeLabel")}</dt>
      {cwd !== undefined && (
        <dd>
          <bdi dir="ltr">{cwd}</bdi>
        </dd>
      )}
      {additionalDirectories.map((folder) => (
        <dd key={folder} className="added-folder">
          <bdi dir="ltr">{folder}</bdi>
          {canRemove && (
            <IconButton
              icon="x"
              label={t("composer.removeAttachment", { name: pathBaseName(folder) })}
              disabled={isChatActive(chat)}
              onClick={() => void store.projects.removeWorkingDirectory(folder)}
            />
          )}
        </dd>
      ))}
      <dt>{t("ui.80d695e803fb")}</dt>
      <dd>{written.format(turnCount ?? turns.length)}</dd>
    </dl>
  );
}

function ChangeDetails({ chat }: DetailsProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const changes = chat.turns.flatMap(({ id: turnId, items }) =>
    items
      .filter(({ type }) => type === "fileChange")
      .flatMap((item) => (item.changes ?? []).map((change) => ({ turnId, item, change }))),
  );
  if (changes.length === 0) return <p>{t("ui.be0817e75f5b")}</p>;
  return (
    <ul className="panel-list">
      {changes.map(({ turnId, item, change }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- a file may come several times
        <li key={index}>
          <button
            type="button"
            className="panel-row"
            onClick={() => openChange({ store, chatId: chat.id, change, item, turnId })}
          >
            <Icon name="fileDiff" />
            <bdi dir="ltr">{pathDisplayLabel(change.path, chat.cwd).display || change.path}</bdi>
            <span>{typeof change.kind === "string" ? change.kind : t("ui.2a6141e43be0")}</span>
          </button>
        </li>
      ))}
    </ul>
  );
}

function ArtifactDetails({ chat }: DetailsProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const items = extractChatArtifacts(chat);
  if (items.length === 0) return <p>{t("ui.562209904368")}</p>;
  return (
    <ul className="panel-list">
      {items.map((item) => (
        <li key={item.id}>
          <button type="button" className="panel-row" onClick={() => store.canvas.openCanvas(item)}>
            <Icon name={artifactItemIcon(item)} />
            <bdi>{item.title}</bdi>
          </button>
        </li>
      ))}
    </ul>
  );
}
