import type { ReactNode } from "react";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { Card } from "../../kit/page-pieces.tsx";
import { useTranslation } from "../../store/language.tsx";

export interface CompactTool {
  /** An icon, or the name of one. */
  icon: ReactNode;
  titleKey: string;
  descKey: string;
}

/** What is there and can't be changed. */
export function ToolCompactGrid({ items }: { items: readonly CompactTool[] }) {
  const { t } = useTranslation();
  return (
    <Card className="tool-compact-card">
      <div className="tool-compact-grid">
        {items.map(({ icon, titleKey, descKey }) => (
          <div key={titleKey} className="tool-compact-item">
            {typeof icon === "string" ? <Icon name={icon as IconName} /> : icon}
            <div>
              <strong>{t(titleKey)}</strong>
              <p>{t(descKey)}</p>
            </div>
          </div>
        ))}
      </div>
    </Card>
  );
}
