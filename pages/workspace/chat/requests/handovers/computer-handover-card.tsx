import type { HandoverDecision } from "@zundra/protocol/records/browser";
import type { ComputerHandover } from "@zundra/protocol/records/computer";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { type HandoverAction, HandoverTray } from "./handover-tray.tsx";

const titles: Readonly<Record<string, string>> = {
  permission_required: "computer.permissionHandover",
  password_field: "computer.passwordHandover",
  user_takeover: "computer.userTakeover",
  application_approval: "local.computer.mayUse",
};

/** What the user must have done before the agent can go on. */
const unfinished: Readonly<Record<string, string>> = {
  permission_required: "computer.finishPermissionFirst",
  password_field: "computer.finishPasswordFirst",
};

/** Another program waits until its user has done what the agent may not. */
export function ComputerHandoverCard({ card }: { card: ComputerHandover }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { id, reason, summary, appName } = card;
  /** Nothing is to be done but to say yes or no. */
  const isApproval = reason === "application_approval";
  const openSettings = store.api?.computer?.openSystemSettings;

  const answer = (decision: HandoverDecision) => async () => {
    if (await store.handovers.answerComputerHandover(id, decision)) return undefined;
    const missing = decision === "continue" ? unfinished[reason] : undefined;
    return t(missing ?? "computer.handoverFailed");
  };
  const actions: HandoverAction[] = [{ label: t("common.cancel"), act: answer("cancel") }];
  if (reason === "permission_required" && openSettings) {
    actions.push({
      label: t("computer.openSystemSettings"),
      icon: "gear",
      act: () => openSettings("accessibility").then(() => undefined),
    });
  }
  // Nobody else can tell that a step in another program is done, not even a payment.
  const label = t(isApproval ? "computer.grantAccess" : "browser.continue");
  actions.push({ label, isMain: true, act: answer("continue") });
  return (
    <HandoverTray
      icon="window"
      title={t(titles[reason] ?? "computer.handoverTitle", {
        app: appName || t("devices.computer"),
      })}
      text={isApproval ? t("computer.accessibilityDesc") : summary}
      actions={actions}
      failure={t("computer.handoverFailed")}
    />
  );
}
