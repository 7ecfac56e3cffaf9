import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";

const points: readonly (readonly [icon: IconName, key: string])[] = [
  ["window", "computer.pillWindow"],
  ["lock", "computer.pillPassword"],
  ["hand", "computer.pillTakeover"],
];

/** What can be relied on while agents use other applications. */
export function TrustPoints() {
  const { t } = useTranslation();
  return (
    <ul className="trust-strip">
      {points.map(([icon, key]) => (
        <li key={key}>
          <Icon name={icon} />
          {t(key)}
        </li>
      ))}
    </ul>
  );
}
