import { Callout } from "../../kit/callout.tsx";
import { agentEntry } from "../../facts/models/gemini-access.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** Why the list isn't whole. What could be read stands below. */
export function InventoryProblems() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { extensions, extensionsError, settings } = snapshot;
  const errors = extensions?.errors ?? [];
  const load = () => void store.extensions.load("failed");
  const engine = agentEntry(settings, "zundra");
  // Nothing can be asked before that.
  const isUnprepared = engine?.canPrepare === true && !engine.ready;
  const prepare = async () => {
    if (await store.agents.prepareAgent("zundra")) load();
  };
  return (
    <>
      {extensionsError && <Callout tone="error">{extensionsError}</Callout>}
      {errors.length > 0 && (
        <Callout
          tone="warning"
          action={
            isUnprepared
              ? { label: t("runtime.prepare"), onClick: () => void prepare() }
              : { label: t("common.refresh"), onClick: load }
          }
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
