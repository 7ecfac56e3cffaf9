import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { AccountAvatar } from "../../frame/account-avatar.tsx";
import { useAccountProfile } from "../../frame/account-profile.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** Who uses the program, and what their plan gives them. */
export function AccountRow() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { name, email, plan, credits, prototype } = useAccountProfile();
  const isOnPlan = snapshot.identity.entitlements !== undefined;
  const signOut = {
    id: "account:sign-out",
    label: t("general.signOut"),
    action: store.account.signOut,
  };
  // Nobody is signed in, and the profile is a sample.
  if (prototype) return null;
  return (
    <div id="zundra-account" className="card">
      <SettingsRow
        icon={<AccountAvatar size={42} />}
        title={
          <>
            {name}
            {isOnPlan && <Badge tone={plan === "Free" ? "" : "accent"}>{plan}</Badge>}
          </>
        }
        description={email}
        control={
          store.api?.identity?.signOut && (
            <IconButton
              id="accountMoreMenu"
              icon="more"
              label={t("billing.accountActions")}
              aria-haspopup="menu"
              aria-expanded="false"
              onClick={(event) => openMenu(event.currentTarget, [signOut], false, true)}
            />
          )
        }
      />
      {credits && <CreditsRow credits={credits} />}
    </div>
  );
}

const buckets = [
  ["welcome", "billing.welcome"],
  ["subscription", "billing.subscription"],
  ["addon", "billing.addon"],
] as const;

function CreditsRow({ credits }: { credits: EntitlementSummary["credits"] }) {
  const { t, locale } = useTranslation();
  // Who has a little left has not nothing.
  const figure = (value: number) =>
    (value > 0 ? Math.max(1, Math.floor(value)) : 0).toLocaleString(locale);
  const parts = buckets.map(([name, label]) => {
    const bucket = credits.buckets[name];
    const left = bucket ? `${figure(bucket.balance)} / ${figure(bucket.totalGranted)}` : "—";
    return `${t(label)} ${left}`;
  });
  return (
    <SettingsRow
      id="zundra-credits"
      title={t("billing.credits")}
      description={parts.join(" · ")}
      control={<span className="settings-figure">{figure(credits.balance)}</span>}
    />
  );
}
