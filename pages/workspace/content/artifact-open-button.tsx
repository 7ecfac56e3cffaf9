import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import "./artifact-open-button.css";

interface ArtifactOpenButtonProps {
  /** Its name, which is also its tooltip. */
  label: string;
  onClick: () => void;
  className?: string;
  /** Whether the artifact is open; left out where the button only opens. */
  pressed?: boolean;
}

/** Opens something in the canvas. */
export function ArtifactOpenButton({ pressed, ...attributes }: ArtifactOpenButtonProps) {
  return <IconButton icon="openArtifact" aria-pressed={pressed} {...attributes} />;
}

/** Stands beside a link to a website that opens in the canvas. */
export function WebLinkGlyph({ className = "" }: { className?: string }) {
  return (
    <span className={`web-link-glyph ${className}`.trimEnd()} aria-hidden="true">
      <Icon name="globe" />
      <Icon name="openArtifact" />
    </span>
  );
}
