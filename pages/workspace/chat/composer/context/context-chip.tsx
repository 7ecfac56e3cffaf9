import { Icon } from "../../../kit/icons/icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { withVisibleMarks } from "../../../facts/visible-marks.ts";

/** Characters that fit into a chip; longer names lose their middle, since they differ at the end. */
const wholeLabel = 22;

export function splitLabel(label: string): [head: string, tail: string] {
  const characters = Array.from(label);
  const { length } = characters;
  if (length <= wholeLabel) return [label, ""];
  const kept = Math.min(12, Math.max(8, Math.floor(length * 0.38)));
  return [characters.slice(0, -kept).join(""), characters.slice(-kept).join("")];
}

interface ContextChipProps {
  icon: IconName;
  /** What is chosen here. */
  name: string;
  label: string;
  title?: string | undefined;
  disabled?: boolean;
  onOpen: (anchor: HTMLElement) => void;
}

/** Tells where the agent works, and opens the choice of another place. */
export function ContextChip({ icon, name, label, title, disabled, onOpen }: ContextChipProps) {
  const [head, tail] = splitLabel(withVisibleMarks(label));
  return (
    <button
      type="button"
      className="chip-button context-chip"
      aria-haspopup="menu"
      aria-expanded="false"
      aria-label={name === label ? label : `${name}, ${label}`}
      data-tooltip={title === label ? undefined : title}
      disabled={disabled}
      onClick={({ currentTarget }) => onOpen(currentTarget)}
    >
      <Icon name={icon} />
      <span className="context-label">
        <bdi>{head}</bdi>
        {tail && <bdi>{tail}</bdi>}
      </span>
      <Icon name="chevronDown" className="menu-arrow" />
    </button>
  );
}
