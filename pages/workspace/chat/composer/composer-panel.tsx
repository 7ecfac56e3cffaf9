import type { ReactNode } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import "./composer-panel.css";

interface ComposerPanelProps {
  title: string;
  /** What the button that closes it says. */
  closeLabel: string;
  onClose: () => void;
  /** Further buttons, before the one that closes it. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Something that the user has opened above the composer: a search, tasks, details of the chat. */
export function ComposerPanel(props: ComposerPanelProps) {
  const { title, closeLabel, onClose, actions, children } = props;
  return (
    <section className="composer-panel" aria-label={title}>
      <header>
        <h2>{title}</h2>
        {actions}
        <IconButton icon="x" label={closeLabel} onClick={onClose} />
      </header>
      <div className="composer-panel-body">{children}</div>
    </section>
  );
}
