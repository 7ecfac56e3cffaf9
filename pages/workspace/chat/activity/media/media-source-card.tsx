import { foundMediaOf } from "@zundra/protocol/tool-finds/media";
import { useTranslation } from "../../../store/language.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { formatMediaTime } from "../../../content/media/media-text.ts";
import { Folded } from "../parts/folded.tsx";
import { decodedText, outsideAddress, platformLabel } from "../search/media-entries.ts";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { Comments, commentsOf } from "../web/comments.tsx";
import { MediaHit } from "./media-hit.tsx";
import type { Fields } from "./media-result.ts";

interface AudioSourceCardProps {
  entry: Fields;
  chatId: string;
  kind: "audio" | "video";
  onImageLoad?: (() => void) | undefined;
}

/** A film or a song that was found, with what people say of it. */
export function AudioSourceCard({ entry, chatId, kind, onImageLoad }: AudioSourceCardProps) {
  const { t } = useTranslation();
  const found = foundMediaOf(entry);
  const address = outsideAddress(found.url);
  const platform =
    firstText([entry.platformLabel]) ||
    platformLabel(found.platform) ||
    (address ? sourceHostName(address) : "");
  const fallback = t(kind === "audio" ? "media.audioSource" : "media.openOriginal");
  const title = decodedText(found.title) || platform || fallback;
  const open = useLinkOpener(chatId, title);
  const duration = found.durationSeconds ? formatMediaTime(found.durationSeconds) : "";
  const creator = decodedText(found.author);
  const comments = commentsOf(entry);
  return (
    <>
      <MediaHit
        thumbnail={found.thumbnailUrl}
        facts={[platform, creator, decodedText(found.album), kind === "audio" && duration]}
        duration={duration}
        address={address}
        onOpen={address ? () => open(address) : undefined}
        {...{ chatId, kind, title, onImageLoad }}
      />
      {comments.length > 0 && (
        <Folded title={t("media.comments", { count: comments.length })}>
          <Comments comments={comments} mark="♥" />
        </Folded>
      )}
    </>
  );
}
