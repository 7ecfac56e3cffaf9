import { useState } from "react";
import { AccountAvatar } from "../../kit/account/account-avatar.tsx";
import { useAccountProfile } from "../../kit/account/account-profile.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AccountResources } from "./account-resources.tsx";
import { PurchaseDialog, type PurchaseKind } from "./purchase-dialog.tsx";
import { useBilling } from "./use-billing.ts";
import { usePurchase } from "./use-purchase.ts";

/** Who uses the program, what their plan gives them, and how to get more. */
export function AccountRow() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { name, email, plan, prototype } = useAccountProfile();
  const billing = useBilling();
  const purchase = usePurchase();
  const isAsked = snapshot.settingsSection === "zundra-plans";
  const [wasAsked, setAsked] = useState(isAsked);
  const [offered, setOffered] = useState<PurchaseKind | undefined>(isAsked ? "plans" : undefined);
  if (isAsked !== wasAsked) {
    setAsked(isAsked);
    if (isAsked) setOffered("plans");
  }
  // Nobody is signed in, and the profile is a sample.
  if (prototype) return null;

  const { billing: payments, identity } = store.api ?? {};
  const isOnPlan = snapshot.identity.entitlements !== undefined;
  const manage = billing.state?.catalog?.canManage &&
    payments?.portal && {
      id: "account:billing",
      label: t("billing.manageBilling"),
      action: () => void purchase.manage(),
    };
  const leave = identity?.signOut && {
    id: "account:sign-out",
    label: t("general.signOut"),
    action: store.account.signOut,
  };
  const actions = [manage, leave].filter((action) => action !== undefined && action !== false);
  const offer = (kind: PurchaseKind) => {
    purchase.forget();
    setOffered(kind);
  };
  const close = () => {
    setOffered(undefined);
    if (isAsked) store.ui.setUi({ settingsSection: null });
  };

  return (
    <div id="zundra-account" className="card">
      <SettingsRow
        icon={<AccountAvatar size={42} />}
        title={
          <>
            {name}
            {isOnPlan && (
              <Badge tone={plan === "Free" ? "" : "accent"}>{plan.replace(/^Zundra /, "")}</Badge>
            )}
          </>
        }
        description={email}
        control={
          <>
            {payments?.checkout && (
              <button
                type="button"
                className={plan === "Free" ? "button primary" : "button"}
                aria-haspopup="dialog"
                onClick={() => offer("plans")}
              >
                {t("billing.upgrade")}
              </button>
            )}
            {actions.length > 0 && (
              <IconButton
                id="accountMoreMenu"
                icon="more"
                label={t("billing.accountActions")}
                aria-haspopup="menu"
                aria-expanded="false"
                disabled={purchase.isBusy}
                onClick={(event) => openMenu(event.currentTarget, actions, false, true)}
              />
            )}
          </>
        }
      />
      <AccountResources billing={billing} offer={payments?.checkout && offer} />
      {purchase.hasFailed && !offered && (
        <p className="settings-error account-error" role="alert">
          {t("billing.unavailable")}
        </p>
      )}
      {offered && payments && (
        <PurchaseDialog
          kind={offered}
          billing={billing.state}
          purchase={purchase}
          onClose={close}
        />
      )}
    </div>
  );
}
