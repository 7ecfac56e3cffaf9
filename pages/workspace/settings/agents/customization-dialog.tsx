import type { Customization } from "@zundra/protocol/records/extensions";
import { useState } from "react";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { SelectButton } from "../../kit/select-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useOwnWords } from "../tools/use-own-words.ts";
import { customizationKinds } from "./customization-texts.ts";

interface CustomizationDialogProps {
  /** Nothing for a new one. */
  entry: Customization | undefined;
  /** Of which kinds there can be a new one. */
  kinds: readonly Customization["kind"][];
  saved: () => Promise<void>;
  close: () => void;
}

/** The text of an agent, a rule or the hooks, as the engine reads it. */
export function CustomizationDialog({ entry, kinds, saved, close }: CustomizationDialogProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const inOwnWords = useOwnWords();
  const [kind, setKind] = useState(entry?.kind ?? "agents");
  const [givenName, setName] = useState(entry?.name ?? "");
  const [text, setText] = useState(entry?.content);
  const name = kind === "hooks" ? "hooks" : givenName.trim();
  const content = text ?? customizationKinds[kind].begin(name);
  const save = () =>
    inOwnWords(async () => {
      const { revision } = entry ?? {};
      const given = { kind, name, content, ...(revision !== undefined && { revision }) };
      await store.api?.extensions?.saveCustomization?.(given);
      await saved();
    });
  return (
    <PromptDialog
      close={close}
      options={{
        title: entry?.name ?? t("customizations.title"),
        message: t("customizations.nextTurn"),
        confirm: t("customizations.save"),
        submit: save,
        isIncomplete: !name || !content.trim(),
        content: (
          <>
            {!entry && (
              <SelectButton
                className="select-field"
                label={t("customizations.kind")}
                value={kind}
                options={kinds.map((value) => ({
                  value,
                  label: t(customizationKinds[value].labelKey),
                  description: t(customizationKinds[value].descriptionKey),
                }))}
                onChange={(value) => {
                  setKind(value as Customization["kind"]);
                  setText(undefined);
                }}
              />
            )}
            {kind !== "hooks" && (
              <label className="prompt-field">
                <span>{t("customizations.name")}</span>
                <input
                  className="input code-input"
                  autoComplete="off"
                  spellCheck={false}
                  dir="ltr"
                  maxLength={80}
                  data-autofocus={!entry || undefined}
                  readOnly={entry !== undefined}
                  value={givenName}
                  onChange={({ target }) => setName(target.value)}
                />
              </label>
            )}
            <textarea
              rows={12}
              className="input code-input"
              aria-label={t(customizationKinds[kind].labelKey)}
              autoComplete="off"
              spellCheck={false}
              dir="ltr"
              data-autofocus={entry !== undefined || undefined}
              value={content}
              onChange={({ target }) => setText(target.value)}
            />
          </>
        ),
      }}
    />
  );
}
