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
  const address = outsideAddress(entry.url);
  const platform =
    firstText([entry.platformLabel]) ||
    platformLabel(entry.platform) ||
    (address ? sourceHostName(address) : "");
  const fallback = t(kind === "audio" ? "media.audioSource" : "media.openOriginal");
  const title = decodedText(entry.title) || platform || fallback;
  const open = useLinkOpener(chatId, title);
  const seconds = Number(entry.durationSeconds);
  const duration = seconds > 0 ? formatMediaTime(seconds) : firstText([entry.durationText]);
  const creator = decodedText(entry.artist, entry.author);
  const comments = commentsOf(entry);
  return (
    <>
      <MediaHit
        thumbnail={firstText([entry.thumbnailUrl, entry.coverUrl])}
        facts={[platform, creator, decodedText(entry.album), kind === "audio" && duration]}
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
