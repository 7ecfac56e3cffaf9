import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { useState } from "react";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { MediaGlyph } from "../../../kit/icons/media-glyph.tsx";
import type { AttachmentFacts } from "./attachment-facts.ts";
import { mediaKeyOf, useMediaSource } from "../../../content/media/use-media-source.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { attachmentCategory } from "../../../facts/artifacts/attachment-kinds.ts";

/** The first picture of a film, once it is there. */
function Film({ chatId, path, name }: { chatId: string; path: string; name: string }) {
  const { store } = useWorkspace();
  const [key] = useState(() => mediaKeyOf(store, { chatId, path, kind: "video" }));
  const { source } = useMediaSource(key, { chatId, path, kind: "video" });
  const [isReady, setReady] = useState(false);
  return (
    <>
      {!isReady && <FileIcon filePath={name} />}
      <video
        src={source?.address}
        muted
        playsInline
        preload="metadata"
        hidden={!isReady}
        onLoadedData={() => setReady(true)}
        onError={() => setReady(false)}
      />
      {isReady && <MediaGlyph kind="play" />}
    </>
  );
}

interface QuickLookProps {
  chatId: string;
  attachment: ChatAttachment;
  facts: AttachmentFacts | undefined;
}

function Picture({ chatId, attachment, facts }: QuickLookProps) {
  const { name, path, unavailable } = attachment;
  const category = attachmentCategory(attachment);
  if (unavailable) return <Icon name="alert" />;
  if (category === "folder") return <Icon name="folder" />;
  if (category === "video" && path) return <Film key={path} {...{ chatId, path, name }} />;
  if (facts && facts.lines.length > 0) {
    return (
      <span className="quick-paper" data-code={category === "code" || undefined} dir="auto">
        {facts.lines.join("\n")}
      </span>
    );
  }
  return <FileIcon filePath={name || path} />;
}

/** A small picture of what is in a file. */
export const AttachmentQuickLook = (props: QuickLookProps) => (
  <span className="quick-look" aria-hidden="true">
    <Picture {...props} />
  </span>
);
