import type { LocalSettings, PermissionRules } from "@zundra/protocol/records/extensions";
import { forUser } from "@zundra/protocol/user-error";
import { useState } from "react";
import { errorMessageText } from "../../facts/errors/error-markers.ts";
import { useBusyAction } from "../../kit/busy-action.ts";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** In the order in which they are obeyed, with rules as they may be written. */
const lists = [
  { name: "deny", labelKey: "request.deny", examples: "command(git push)\nwrite_file(secrets)" },
  {
    name: "ask",
    labelKey: "permission.askShort",
    examples: "read_url(example.com)\nmcp(server/*)",
  },
  { name: "allow", labelKey: "ui.e213c161d5ce", examples: "command(npm test)\nread_file(*)" },
] as const satisfies readonly { name: keyof PermissionRules; [more: string]: string }[];

/** The user's own rules for what Zundra does. Only its engine obeys them: without one there is nothing here. */
export function PermissionRulesSettings() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const [edited, setEdited] = useState<LocalSettings>();
  const read = store.api?.extensions?.localSettings;
  if (!read) return null;
  return (
    <SettingsGroup title={t("customizations.toolRules")}>
      <div className="card">
        <SettingsRow
          description={t("customizations.toolRulesScope")}
          control={
            <button
              type="button"
              className="button"
              disabled={busy}
              onClick={() => void run(async () => setEdited(await read()))}
            >
              {t("customizations.edit")}
            </button>
          }
        />
      </div>
      {edited && <RulesDialog settings={edited} close={() => setEdited(undefined)} />}
    </SettingsGroup>
  );
}

const linesOf = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/** What is wrong with a rule speaks of permissions, and would be taken for a missing one. */
function inItsWords(failure: unknown): unknown {
  const text = errorMessageText(failure);
  return /^[A-Z][a-z ]/.test(text) ? forUser(text, failure) : failure;
}

function RulesDialog({ settings, close }: { settings: LocalSettings; close: () => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { permissions, revision } = settings;
  const [texts, setTexts] = useState({
    deny: permissions.deny.join("\n"),
    ask: permissions.ask.join("\n"),
    allow: permissions.allow.join("\n"),
  });
  const save = async () => {
    const rules = {
      allow: linesOf(texts.allow),
      ask: linesOf(texts.ask),
      deny: linesOf(texts.deny),
    };
    try {
      await store.api?.extensions?.saveLocalSettings?.(rules, revision);
    } catch (failure) {
      throw inItsWords(failure);
    }
  };
  return (
    <PromptDialog
      close={close}
      options={{
        title: t("customizations.toolRules"),
        message: t("customizations.nextTurn"),
        submit: save,
        content: lists.map(({ name, labelKey, examples }, index) => (
          <label key={name} className="prompt-field">
            <span>{t(labelKey)}</span>
            <textarea
              rows={3}
              className="input code-input"
              autoComplete="off"
              spellCheck={false}
              dir="ltr"
              data-autofocus={index === 0 || undefined}
              placeholder={examples}
              value={texts[name]}
              onChange={({ target }) => setTexts({ ...texts, [name]: target.value })}
            />
          </label>
        )),
      }}
    />
  );
}
