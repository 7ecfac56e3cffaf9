import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useId, useRef } from "react";
import type { FormEvent, KeyboardEvent } from "react";
import { type EditorTab, useAssistants } from "../../kit/assistants/assistants-context.ts";
import { assistantDisplayName } from "../../facts/assistant-words.ts";
import { assistantAvatarSrc, portraitPicture } from "../../kit/assistants/portraits.ts";
import { Dialog } from "../../kit/dialog.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { turnTabs } from "../../kit/turn-tabs.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useAssistantCommands } from "../assistant-commands.ts";
import { useDutyMemory } from "../duty-memory.ts";
import { AvatarButton } from "../avatar-button.tsx";
import { AssistantAvatar } from "../portrait-avatar.tsx";
import { tones } from "./assistant-form.ts";
import { AssistantAutomationsPanel } from "./automations-panel.tsx";
import { PortraitPicker } from "./portrait-picker.tsx";
import { useAssistantEditor } from "./use-assistant-editor.ts";
import "../../kit/column-dialog.css";
import "./editor.css";

type Editor = ReturnType<typeof useAssistantEditor>;

const tabNames = {
  general: "settings.general",
  instructions: "schedule.instructions",
  automations: "assistants.tasksTitle",
  memory: "mcp.connector.memory",
} as const satisfies Record<EditorTab, string>;

const isListTab = (tab: EditorTab) => tab === "automations" || tab === "memory";

const capabilities: readonly (readonly [IconName, string])[] = [
  ["clock", "assistants.capAlwaysOn"],
  ["brain", "assistants.capMemory"],
  ["folder", "assistants.capWorkspace"],
  ["message", "assistants.capChannels"],
];

const longest = { name: 80, instructions: 16_384, description: 1000 };

function Tabs({ latest, tab, setTab, panelId }: Editor & { panelId: string }) {
  const { t } = useTranslation();
  const { duties, memories } = useDutyMemory(latest === "new" ? "" : latest.id) ?? {};
  const counts: Partial<Record<EditorTab, number | undefined>> = {
    automations: duties?.length,
    memory: memories?.length,
  };
  const tabs = Object.keys(tabNames) as EditorTab[];
  return (
    <div className="segmented" role="tablist" aria-label={t("assistants.settings")}>
      {tabs.slice(0, latest === "new" ? 2 : 4).map((name) => (
        <button
          key={name}
          type="button"
          role="tab"
          aria-selected={name === tab}
          aria-controls={panelId}
          tabIndex={name === tab ? 0 : -1}
          // The others begin with a field.
          data-autofocus={(name === tab && isListTab(name)) || undefined}
          onKeyDown={turnTabs}
          onClick={() => setTab(name)}
        >
          <span className="segmented-label">{t(tabNames[name])}</span>
          {Boolean(counts[name]) && <span className="segmented-count">{counts[name]}</span>}
        </button>
      ))}
    </div>
  );
}

function General({ form, change, latest, busy, choosePhoto, generate }: Editor) {
  const { t } = useTranslation();
  const { avatars } = useAssistants();
  const chooser = useRef<HTMLInputElement>(null);
  const upload = () => chooser.current?.click();
  const isNew = latest === "new";
  const picture =
    form.avatar === "custom"
      ? (form.photo?.address ?? (isNew ? undefined : assistantAvatarSrc(latest, avatars)))
      : portraitPicture(form.avatar);
  const canGenerate = !isNew && form.description.trim() !== "";

  const onDescriptionKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing || !canGenerate) return;
    event.preventDefault();
    void generate();
  };
  return (
    <>
      <div className="identity">
        <AvatarButton aria-label={t("ui.32258ba63e80")} disabled={busy} onClick={upload}>
          <AssistantAvatar
            name={form.name || (isNew ? t("search.assistant") : latest.name)}
            roleKind={isNew ? undefined : latest.roleKind}
            avatar={picture}
            size={56}
          />
        </AvatarButton>
        <input
          ref={chooser}
          type="file"
          accept="image/png,image/jpeg,image/webp"
          hidden
          onChange={({ target }) => {
            const [file] = target.files ?? [];
            // The same one can be chosen again.
            target.value = "";
            if (file) void choosePhoto(file);
          }}
        />
        <label className="editor-field">
          <span>{t("mcp.name")}</span>
          <input
            className="input"
            data-autofocus
            dir="auto"
            value={form.name}
            maxLength={longest.name}
            placeholder={t("ui.7bf1a79c48e4")}
            onChange={({ target }) => change({ name: target.value })}
          />
        </label>
      </div>
      <PortraitPicker
        value={form.avatar}
        disabled={busy}
        onChoose={(avatar) => change({ avatar, photo: undefined, description: "" })}
        onUpload={upload}
      />
      <div className="portrait-line">
        <input
          className="input"
          dir="auto"
          value={form.description}
          maxLength={longest.description}
          placeholder={t("ui.a09579fd16b7")}
          aria-label={t("ui.c02dd9390c83")}
          onKeyDown={onDescriptionKey}
          onChange={({ target }) => change({ description: target.value })}
        />
        {canGenerate && (
          <button
            type="button"
            className="button"
            disabled={busy}
            aria-busy={busy}
            onClick={() => void generate()}
          >
            {t("ui.49e49bb4401e")}
          </button>
        )}
      </div>
      {isNew && (
        <ul className="capabilities">
          {capabilities.map(([icon, key]) => (
            <li key={key}>
              <Icon name={icon} />
              {t(key)}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

function Instructions({ form, change }: Editor) {
  const { t } = useTranslation();
  return (
    <>
      <fieldset className="editor-field">
        <legend>{t("assistants.tone")}</legend>
        <div className="segmented tones">
          {tones.map((tone) => (
            <button
              key={tone}
              type="button"
              aria-pressed={form.tone === tone}
              onClick={() => change({ tone })}
            >
              <span className="segmented-label">{t(`assistants.tone.${tone}`)}</span>
            </button>
          ))}
        </div>
      </fieldset>
      <label className="editor-field">
        <span>{t("schedule.instructions")}</span>
        <textarea
          className="input"
          data-autofocus
          dir="auto"
          rows={9}
          value={form.instructions}
          maxLength={longest.instructions}
          placeholder={t("ui.4eccaa6e65cf")}
          onChange={({ target }) => change({ instructions: target.value })}
        />
      </label>
    </>
  );
}

/** For an assistant that there is: puts it away, or brings it back. */
function ArchiveButton({
  bot,
  busy,
  close,
}: { bot: PersonalBot } & Pick<Editor, "busy" | "close">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { bots } = useAssistants();
  const commands = useAssistantCommands();
  const isArchived = bot.status === "archived";
  if (!isArchived && bots.length < 2) return null;
  const tell = (problem: string) => () => store.setNotice(t(problem), true);
  const act = () => {
    close();
    if (isArchived) {
      void commands.unarchive(bot, tell("local.assistants.restoreFailed"));
    } else {
      void commands.archive(bot, tell("local.assistants.archiveFailed"));
    }
  };
  return (
    <button type="button" className="button push" disabled={busy} onClick={act}>
      {t(isArchived ? "chatMenu.unarchive" : "chatMenu.archive")}
    </button>
  );
}

/** Where a new assistant is made, or an existing one changed. */
export function AssistantEditor({ target, tab }: { target: PersonalBot | "new"; tab: EditorTab }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const id = useId();
  const editor = useAssistantEditor(target, tab);
  const { latest, busy, error, close, cancel, submit, hasChanges } = editor;
  const isNew = latest === "new";
  const isList = isListTab(editor.tab);
  const leave = () => {
    if (!busy) close();
  };
  const openAlerts = () => {
    close();
    store.ui.setUi({ settingsOpen: true, settingsTab: "mates", settingsSection: null });
  };
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void submit();
  };

  return (
    <Dialog
      labelledBy={`${id}title`}
      describedBy={isNew ? `${id}about` : undefined}
      className="dialog column-dialog"
      onClose={leave}
    >
      <form onSubmit={onSubmit} aria-busy={busy}>
        <header>
          <h2 id={`${id}title`} dir="auto">
            {isNew ? t("assistants.new") : assistantDisplayName(latest.name, latest.roleKind)}
          </h2>
          <IconButton icon="x" label={t("common.close")} disabled={busy} onClick={leave} />
          {isNew && <p id={`${id}about`}>{t("assistants.newSubtitle")}</p>}
        </header>
        <Tabs {...editor} panelId={`${id}panel`} />
        <div
          id={`${id}panel`}
          className="dialog-body"
          role="tabpanel"
          aria-label={t(tabNames[editor.tab])}
        >
          {editor.tab === "general" && <General {...editor} />}
          {editor.tab === "instructions" && <Instructions {...editor} />}
          {isList && !isNew && (
            <AssistantAutomationsPanel
              bot={latest}
              section={editor.tab === "memory" ? "memory" : "automations"}
              onOpenAlerts={openAlerts}
            />
          )}
          {error && (
            <p className="editor-error" role="alert">
              {t(error)}
            </p>
          )}
        </div>
        <footer>
          {!isNew && editor.tab === "general" && (
            <ArchiveButton bot={latest} busy={busy} close={close} />
          )}
          {isList && !hasChanges ? (
            <button type="button" className="button" onClick={leave}>
              {t("common.close")}
            </button>
          ) : (
            <>
              <button type="button" className="button" disabled={busy} onClick={cancel}>
                {t("common.cancel")}
              </button>
              <button type="submit" className="button primary" disabled={busy}>
                {t(isNew ? "schedule.quickCreate" : "common.save")}
              </button>
            </>
          )}
        </footer>
      </form>
    </Dialog>
  );
}
