import { AgentIcon } from "./icons/agent-icon.tsx";
import { Icon } from "./icons/icon.tsx";
import type { IconName } from "./icons/icon.tsx";
import { useMenuHost } from "./menus/menu-host.tsx";
import type { MenuItem } from "./menus/menu-items.ts";
import "./select.css";

export interface SelectOption {
  value: string;
  label: string;
  description?: string | undefined;
  badge?: string | undefined;
  icon?: IconName | undefined;
  /** An agent, shown with its mark. */
  brand?: string | undefined;
}

interface SelectButtonProps {
  id?: string;
  /** Its accessible name. */
  label: string;
  value: string | undefined;
  options: readonly SelectOption[];
  /** Shown while no option has the value; without it the first option stands in. */
  placeholder?: string;
  disabled?: boolean;
  alignEnd?: boolean;
  /** With "select-field" it looks like a field of a form. */
  className?: string;
  onChange: (value: string) => unknown;
}

export function SelectButton({
  id,
  label,
  value,
  options,
  placeholder,
  disabled,
  alignEnd = false,
  className = "",
  onChange,
}: SelectButtonProps) {
  const { openMenu } = useMenuHost();
  const standIn = placeholder === undefined ? options[0] : undefined;
  const chosen = options.find((option) => option.value === value) ?? standIn;

  const items = options.map((option): MenuItem => ({
    ...option,
    id: option.value,
    checked: option.value === value,
    action: () => (option.value === value ? undefined : onChange(option.value)),
  }));

  return (
    <button
      type="button"
      id={id}
      className={`select ${className}`.trimEnd()}
      aria-label={[label, chosen?.label].filter(Boolean).join(": ")}
      aria-haspopup="menu"
      aria-expanded="false"
      disabled={disabled}
      onClick={(event) => openMenu(event.currentTarget, items, false, alignEnd)}
    >
      {chosen?.brand ? (
        <AgentIcon agent={chosen.brand} />
      ) : (
        chosen?.icon && <Icon name={chosen.icon} />
      )}
      <span className="select-value" data-placeholder={chosen ? undefined : true}>
        {chosen?.label ?? placeholder}
      </span>
      <Icon name="chevronDown" />
    </button>
  );
}

interface SelectRowProps extends Pick<SelectButtonProps, "id" | "label" | "value" | "disabled"> {
  options: readonly (readonly [value: string, label: string])[];
  onChange: (value: string) => unknown;
}

/** The select of a settings row. */
export function SelectRow({ options, ...select }: SelectRowProps) {
  return (
    <SelectButton
      {...select}
      alignEnd
      options={options.map(([value, label]) => ({ value, label }))}
    />
  );
}
