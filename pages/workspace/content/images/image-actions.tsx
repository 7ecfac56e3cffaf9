import type { RefObject } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ArtifactOpenButton } from "../artifact-open-button.tsx";
import { revealOrDownloadAction } from "../reveal.ts";
import { CopyImageButton } from "./copy-image-button.tsx";

interface ImageActionsProps {
  chatId: string;
  source: string;
  /** Set where the picture is a file. */
  filePath?: string | undefined;
  onOpenCanvas?: (() => void) | undefined;
  /** The element around the picture, which is copied as it is shown. */
  place: RefObject<Element | null>;
}

/** What can be done with a picture. */
export function ImageActions(props: ImageActionsProps) {
  const { chatId, source, filePath, onOpenCanvas, place } = props;
  const { t } = useTranslation();
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for what one fills in
    <div className="artifact-image-actions" role="group">
      {onOpenCanvas && (
        <ArtifactOpenButton label={t("canvas.openInCanvas")} onClick={onOpenCanvas} />
      )}
      <CopyImageButton
        chatId={chatId}
        getAddress={() => place.current?.querySelector("img")?.src || source}
      />
      {filePath !== undefined && <RevealButton chatId={chatId} path={filePath} />}
    </div>
  );
}

/** Shows a picture's file in its folder, or fetches it from where it is. */
export function RevealButton({ chatId, path }: { chatId: string; path: string }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const reveal = store.api?.chats?.reveal;
  if (!reveal) return null;
  const { icon, label } = revealOrDownloadAction(store.getSnapshot(), chatId, path, "image", t);
  const run = () =>
    void reveal(chatId, path).catch((error: unknown) => store.notices.notifyError(error));
  return <IconButton icon={icon} label={label} onClick={run} />;
}
