import { fileIconKind } from "../../facts/icons/file-icon-kind.ts";
import { Icon, IconFrame, SpriteDrawing } from "./icon.tsx";

interface FileIconProps {
  filePath: string;
  /** What is known of the file besides its name; "directory" draws a folder. */
  kind?: string | undefined;
  className?: string | undefined;
}

export function FileIcon({ filePath, kind, className = "" }: FileIconProps) {
  const classes = `file-icon ${className}`.trimEnd();
  if (kind === "directory") return <Icon name="folder" className={classes} />;
  const drawn = fileIconKind(filePath, kind);
  return (
    <IconFrame className={classes} data-file-kind={drawn}>
      <SpriteDrawing name={`file-${drawn}`} />
    </IconFrame>
  );
}
