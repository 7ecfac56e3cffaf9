import { Callout } from "../../kit/callout.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** Why the list isn't whole. What could be read stands below. */
export function InventoryProblems() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { extensions, extensionsError } = snapshot;
  const errors = extensions?.errors ?? [];
  return (
    <>
      {extensionsError && <Callout tone="error">{extensionsError}</Callout>}
      {errors.length > 0 && (
        <Callout
          tone="warning"
          action={{
            label: t("common.refresh"),
            onClick: () => void store.extensions.load("failed"),
          }}
        >
          {t("tools.partialLoad")}
          {errors.map((error) => (
            <p key={error} className="settings-note">
              {error}
            </p>
          ))}
        </Callout>
      )}
    </>
  );
}
