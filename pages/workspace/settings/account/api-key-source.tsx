import { useEffect, useRef, useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useEscape } from "../use-escape.ts";
import { KeyEditor } from "./key-editor.tsx";
import { type KeyOutcome, useApiKey } from "./use-api-key.ts";

const outcomeTexts = {
  saved: "general.keySaved",
  updated: "general.keyUpdated",
  removed: "general.keyRemoved",
} as const;

function standingText({ hasKey, keyLoading, keyUnreadable }: WorkspaceSnapshot): string {
  if (hasKey) return "local.key.saved";
  if (keyLoading) return "general.keyLoading";
  return keyUnreadable ? "general.keyUnreadable" : "general.keyMissing";
}

type Mode = "idle" | "editing" | "confirm-remove";

/** The user's own Gemini key: whether there is one, and the place to give it. */
export function ApiKeySource({ isActive }: { isActive: boolean }) {
  const { snapshot } = useWorkspace();
  const { hasKey, settingsSection } = snapshot;
  const isAsked = settingsSection === "custom-api-key" && !hasKey;
  const [mode, setMode] = useState<Mode>(isAsked ? "editing" : "idle");
  const [last, setLast] = useState(mode);
  const key = useApiKey();
  const [wasAsked, setAsked] = useState(isAsked);
  if (isAsked !== wasAsked) {
    setAsked(isAsked);
    if (isAsked) setMode("editing");
  }

  const open = (next: Mode) => {
    key.forgetOutcome();
    if (next !== "idle") setLast(next);
    setMode(next);
  };
  // A key that is gone can't be removed.
  const shown = mode === "confirm-remove" && !hasKey ? "idle" : mode;
  const error = key.outcome?.phase === "failed" ? key.outcome : undefined;
  return (
    <>
      <SettingsRow
        id="custom-api-key"
        icon={<Icon name="key" />}
        title={<KeyTitle isActive={isActive} />}
        description={<KeyDescription outcome={key.outcome} />}
        control={
          shown === "idle" ? (
            <KeyButtons isBusy={key.work !== undefined} last={last} open={open} />
          ) : (
            shown === "confirm-remove" && (
              <RemoveQuestion
                isRemoving={key.work === "removing"}
                cancel={() => setMode("idle")}
                remove={() => void key.remove().then(() => setMode("idle"))}
              />
            )
          )
        }
      />
      {shown === "editing" && (
        <KeyEditor
          isChecking={key.work === "saving"}
          error={error}
          onChange={key.forgetOutcome}
          cancel={() => open("idle")}
          save={async (text) => {
            if (await key.save(text)) setMode("idle");
          }}
        />
      )}
    </>
  );
}

function KeyTitle({ isActive }: { isActive: boolean }) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const isOff = snapshot.settings.preferences.customKeyEnabled === false;
  return (
    <>
      {t("general.keyTitle")}
      {snapshot.hasKey && isOff && <Badge>{t("general.keyPausedBadge")}</Badge>}
      {snapshot.hasKey && !isOff && isActive && <Badge tone="success">{t("general.active")}</Badge>}
    </>
  );
}

function KeyDescription({ outcome }: { outcome: KeyOutcome | undefined }) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const isDone = outcome && outcome.phase !== "failed";
  return <output>{t(isDone ? outcomeTexts[outcome.phase] : standingText(snapshot))}</output>;
}

interface KeyButtonsProps {
  isBusy: boolean;
  /** What was open in their place. The button that had opened it takes the focus back. */
  last: Mode;
  open: (mode: Mode) => void;
}

function KeyButtons({ isBusy, last, open }: KeyButtonsProps) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const opener = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (last !== "idle") opener.current?.focus({ preventScroll: true });
  }, [last]);
  const hasRemoved = last === "confirm-remove";
  const common = { type: "button", className: "button", disabled: isBusy } as const;
  if (!snapshot.hasKey) {
    return (
      <button {...common} ref={opener} id="openKeyEditor" onClick={() => open("editing")}>
        {t("general.addKey")}
      </button>
    );
  }
  return (
    <>
      <button
        {...common}
        ref={hasRemoved ? undefined : opener}
        id="replaceKeyTrigger"
        onClick={() => open("editing")}
      >
        {t("general.replaceKey")}
      </button>
      <button
        {...common}
        ref={hasRemoved ? opener : undefined}
        id="removeKeyTrigger"
        onClick={() => open("confirm-remove")}
      >
        {t("general.removeKeyShort")}
      </button>
    </>
  );
}

interface RemoveQuestionProps {
  isRemoving: boolean;
  cancel: () => void;
  remove: () => void;
}

function RemoveQuestion({ isRemoving, cancel, remove }: RemoveQuestionProps) {
  const { t } = useTranslation();
  const cancelButton = useRef<HTMLButtonElement>(null);
  useEffect(() => cancelButton.current?.focus({ preventScroll: true }), []);
  useEscape(() => !isRemoving && cancel());
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- two buttons are no set of fields
    <div role="group" aria-label={t("general.removeKeyPrompt")} className="key-removal">
      <span>{t("general.removeKeyPrompt")}</span>
      <button
        ref={cancelButton}
        type="button"
        id="cancelRemoveKey"
        className="button"
        disabled={isRemoving}
        onClick={cancel}
      >
        {t("common.cancel")}
      </button>
      <button
        type="button"
        id="confirmRemoveKey"
        className="button primary danger"
        disabled={isRemoving}
        onClick={remove}
      >
        {isRemoving && <span className="spinner" />}
        {t(isRemoving ? "general.removingKey" : "general.removeKey")}
      </button>
    </div>
  );
}
