import type { ButtonHTMLAttributes, Ref } from "react";
import { Icon } from "./icons/icon.tsx";
import type { IconName } from "./icons/icon.tsx";

interface IconButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  icon: IconName;
  /** Its name, which is also its tooltip. */
  label: string;
  ref?: Ref<HTMLButtonElement>;
}

export function IconButton({ icon, label, className = "", ...attributes }: IconButtonProps) {
  return (
    <button
      type="button"
      className={`icon-button ${className}`.trimEnd()}
      aria-label={label}
      data-tooltip={label}
      {...attributes}
    >
      <Icon name={icon} />
    </button>
  );
}
