import { decodeEntities } from "@zundra/protocol/html-entities";
import { foundImageOf } from "@zundra/protocol/tool-finds/images";
import type { Translate } from "@zundra/localization/strings";
import { useState } from "react";
import { LinkElement } from "../../../content/links/link-element.tsx";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useResolvedSourceUrl } from "../../../kit/sources/use-resolved-source.ts";
import { useSourceTitle } from "../../../kit/sources/web-source.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { ArtifactImageFigure } from "../images/image-figure.tsx";
import { ImageGrid } from "../images/image-grid.tsx";
import type { ImageSize } from "../images/image-rows.ts";
import type { Fields } from "./media-result.ts";

const reasonKeys = new Map<unknown, string>([
  ["low-relevance", "search.imageLowRelevance"],
  ["low-quality", "search.imageLowQuality"],
  ["constraint-mismatch", "search.imageConstraintMismatch"],
  ["stock-watermark", "search.imageWatermark"],
  ["similar-image", "search.imageSimilar"],
  ["not-reviewed", "search.imageUnreviewed"],
  ["additional-result", "search.imageAdditional"],
]);

/** What speaks against a picture that was found. */
export function imageAssessmentText(image: Fields, t: Translate): string {
  const { reasons = [], explanation = "" } = foundImageOf(image).assessment ?? {};
  const known = reasons.map((reason) => reasonKeys.get(reason));
  return [...known.map((key) => key && t(key)), explanation].filter(Boolean).join(" · ");
}

interface MediaGallerySourceLinkProps {
  url: string;
  label: string;
  chatId: string;
}

/** The page on which something was found. */
export function MediaGallerySourceLink({ url, label, chatId }: MediaGallerySourceLinkProps) {
  const open = useLinkOpener(chatId);
  const { url: resolved, pending } = useResolvedSourceUrl(url);
  const { title } = useSourceTitle(label, resolved ?? url, chatId);
  return (
    <LinkElement
      href={resolved}
      className="gallery-source"
      tooltip={resolved}
      busy={pending}
      onOpen={() => open(resolved ?? url)}
    >
      {title}
    </LinkElement>
  );
}

interface MediaGalleryProps {
  images: readonly Fields[];
  chatId: string;
  onImageLoad?: (() => void) | undefined;
  /** In an answer a single picture may be large. */
  presentation?: "search" | "answer";
}

const withoutWww = (host: string) => host.toLowerCase().replace(/^www\./, "");
const sourceOf = ({ path, imageUrl }: Fields) => firstText([path, imageUrl]);

function sizeOf(image: Fields): ImageSize | undefined {
  const { width, height } = foundImageOf(image);
  return width && height ? { width, height } : undefined;
}

/** Pictures that a search has found. */
export function MediaGallery(props: MediaGalleryProps) {
  const { images, chatId, onImageLoad, presentation = "search" } = props;
  const { t } = useTranslation();
  const [learnt, setLearnt] = useState<ReadonlyMap<string, ImageSize>>(new Map());
  const shown = images.filter((image) => sourceOf(image) !== "");
  const sizes = shown.map((image) => learnt.get(sourceOf(image)) ?? sizeOf(image));
  const learn = (key: string, size: ImageSize) =>
    setLearnt((known) => {
      const before = known.get(key);
      const isKnown = before?.width === size.width && before.height === size.height;
      return isKnown ? known : new Map(known).set(key, size);
    });
  return (
    <ImageGrid sizes={sizes} heights={() => undefined} isSingleLarge={presentation === "answer"}>
      {(index, placed) => {
        const image = shown[index] ?? {};
        const path = sourceOf(image);
        const found = foundImageOf(image);
        const page = found.sourceUrl || undefined;
        const domain = firstText([image.domain]) || (page ? sourceHostName(page) : "");
        const title = decodeEntities(found.title || domain) || t("turn.imageAlt");
        const isDomain = withoutWww(title) === withoutWww(domain);
        const assessment = imageAssessmentText(image, t);
        const isDoubtful = (found.assessment?.reasons.length ?? 0) > 0;
        return (
          <ArtifactImageFigure
            key={path}
            image={{ path, title: isDomain ? undefined : title, sourceLabel: assessment }}
            dimensions={sizes[index]}
            externalUrl={page}
            originalPath={image.path ? firstText([image.originalPath, image.path]) : undefined}
            onMeasure={(size) => learn(path, size)}
            isAsked
            {...{ chatId, onImageLoad }}
            {...placed}
          >
            {page && (
              <MediaGallerySourceLink
                url={page}
                label={domain || t("media.openOriginal")}
                chatId={chatId}
              />
            )}
            {isDoubtful && <span className="gallery-doubt">{assessment}</span>}
          </ArtifactImageFigure>
        );
      }}
    </ImageGrid>
  );
}
