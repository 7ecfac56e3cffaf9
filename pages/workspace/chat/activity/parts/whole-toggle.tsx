import { Icon } from "../../../kit/icons/icon.tsx";
import "../sources/source-chips.css";

interface WholeToggleProps {
  isWhole: boolean;
  onChange: (isWhole: boolean) => void;
  children: string;
}

/** Shows the rest of a long line of chips, or hides it again. */
export function WholeToggle({ isWhole, onChange, children }: WholeToggleProps) {
  return (
    <button
      type="button"
      className="source-toggle"
      aria-expanded={isWhole}
      onClick={() => onChange(!isWhole)}
    >
      {children}
      <Icon name={isWhole ? "chevronUp" : "chevronDown"} />
    </button>
  );
}
