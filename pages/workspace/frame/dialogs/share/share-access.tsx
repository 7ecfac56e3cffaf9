import { Icon } from "../../../kit/icons/icon.tsx";
import { Switch } from "../../../kit/page-pieces.tsx";
import { SelectButton } from "../../../kit/select-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { Expiry } from "./share-form.ts";
import { expiryDate } from "./share-links.tsx";
import { PickGroup, type SharePartProps } from "./share-picks.tsx";

const days = [
  ["1", "share.expires.oneDay"],
  ["7", "share.expires.sevenDays"],
  ["30", "share.expires.thirtyDays"],
] as const;

/** Who may open the link, and for how long. */
export function ShareAccess({ form, busy, change }: SharePartProps) {
  const { t } = useTranslation();
  const { link, expiry, allowFork, usesPassword, password } = form;
  const expiries = [
    ...(link?.expiresAt
      ? [
          {
            value: "keep",
            label: t("share.expires.current", { date: expiryDate(link.expiresAt) }),
          },
        ]
      : []),
    { value: link?.expiresAt ? "none" : "", label: t("share.expires.none") },
    ...days.map(([value, label]) => ({ value, label: t(label) })),
  ];
  const hint = link?.protected ? "share.passwordKeepHint" : "share.passwordPlaceholder";
  const setUsesPassword = (uses: boolean) =>
    change(() => ({
      usesPassword: uses,
      removesPassword: !uses && link?.protected === true,
      ...(!uses && { password: "" }),
    }));
  return (
    <PickGroup title={t("share.accessTitle")}>
      <div className="access-row">
        <Icon name="clock" />
        <span>{t("share.expiration")}</span>
        <SelectButton
          label={t("share.expiration")}
          value={expiry}
          options={expiries}
          alignEnd
          disabled={busy}
          onChange={(value) => change(() => ({ expiry: value as Expiry }))}
        />
      </div>
      <label className="access-row">
        <Icon name="branch" />
        <span>{t("share.allowForkToggle")}</span>
        <Switch
          label={t("share.allowForkToggle")}
          checked={allowFork}
          disabled={busy}
          onChange={(allows) => change(() => ({ allowFork: allows }))}
        />
      </label>
      <label className="access-row">
        <Icon name="lock" />
        <span>{t("share.passwordToggle")}</span>
        <Switch
          label={t("share.passwordToggle")}
          checked={usesPassword}
          disabled={busy}
          onChange={setUsesPassword}
        />
      </label>
      {usesPassword && (
        <input
          type="password"
          className="input access-password"
          autoComplete="new-password"
          aria-label={t(hint)}
          placeholder={t(hint)}
          maxLength={256}
          disabled={busy}
          value={password}
          onChange={({ target }) =>
            change(() => ({ password: target.value, removesPassword: false }))
          }
        />
      )}
    </PickGroup>
  );
}
