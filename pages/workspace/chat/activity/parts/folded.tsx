import { useContext, useState } from "react";
import type { MouseEvent, ReactNode } from "react";
import { DisclosureContext, useDisclosure } from "../../../content/disclosure.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import "./folded.css";

interface FoldedProps {
  title: ReactNode;
  children: ReactNode;
}

/** What is there for those who want to know more. It is drawn once it is open. */
export function Folded({ title, children }: FoldedProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <FoldedPart title={title} isOpen={isOpen} onToggle={() => setOpen(!isOpen)}>
      {children}
    </FoldedPart>
  );
}

/** The same, which stays open or closed when the page is loaded anew. */
export function RememberedFold({ id, title, children }: FoldedProps & { id: string }) {
  const { expand } = useContext(DisclosureContext);
  const [isOpen, toggle] = useDisclosure(id);
  const onToggle = () => {
    toggle();
    if (!isOpen) expand();
  };
  return (
    <FoldedPart title={title} isOpen={isOpen} onToggle={onToggle}>
      {children}
    </FoldedPart>
  );
}

function FoldedPart(props: FoldedProps & { isOpen: boolean; onToggle: () => void }) {
  const { title, isOpen, onToggle, children } = props;
  const onClick = (event: MouseEvent) => {
    event.preventDefault();
    onToggle();
  };
  return (
    <details className="folded" open={isOpen}>
      <summary onClick={onClick}>
        <Icon name="chevronDown" className="fold" />
        {title}
      </summary>
      {isOpen && children}
    </details>
  );
}
