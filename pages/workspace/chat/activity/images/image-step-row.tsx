import { isAbsolutePath, pathBaseName } from "@zundra/protocol/paths";
import { useState } from "react";
import { isImagePath, shortenUuidName } from "../../../facts/paths/tool-paths.ts";
import { useTranslation } from "../../../store/language.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { ChatImage } from "../../../content/images/chat-image.tsx";
import { ImageLightbox } from "../../../content/images/image-lightbox.tsx";
import { activityState } from "../../../content/turn-text.ts";
import { answerOf } from "../card-call.ts";
import type { ImageActivity, ToolActivity } from "../activity-records.ts";
import { isSavedNotice } from "../result-text.ts";
import { ActivityRow } from "../row/activity-row.tsx";
import { WorkingLine } from "../row/working-line.tsx";
import { failureReason } from "../failure-of.ts";
import { toolResultView } from "../tool-result-view.ts";
import type { ToolRowProps } from "../tool-row-props.ts";
import { toolSummaryText } from "../tool-target.ts";
import { imageFacts } from "./image-facts.ts";
import { InlineImages } from "./inline-images.tsx";
import "./image-step-row.css";

interface ImageStepRowProps extends ToolRowProps {
  activity: ToolActivity;
  image: ImageActivity;
}

/** A picture that an agent made or changed: what it was asked for, and what came of it. */
export function ImageStepRow({ activity, image, ...props }: ImageStepRowProps) {
  const { item } = props;
  const { t } = useTranslation();
  const state = activityState(item);
  const failure = failureReason(item, t);
  const { text = "" } = failure === undefined ? toolResultView(answerOf(item), t) : {};
  const known = ["", t("operation.resultShared"), toolSummaryText(item), activity.subtitle];
  const isTold = known.includes(text) || isSavedNotice(text);
  return (
    <ActivityRow
      id={item.id}
      icon={activity.icon}
      title={activity.title}
      subtitle={activity.subtitle}
      meta={image.source && <span data-tooltip={image.source.details}>{image.source.label}</span>}
      status={state}
      className="activity-image"
    >
      {state === "running" && <WorkingLine item={item} />}
      {failure !== undefined && (
        <p className="activity-alert" role="alert">
          {failure}
        </p>
      )}
      <ToolImageFields {...props} image={image} title={activity.subtitle} />
      {!isTold && <p className="activity-text">{text}</p>}
      {!image.path && <InlineImages {...props} />}
    </ActivityRow>
  );
}

interface ToolImageFieldsProps extends Pick<ToolRowProps, "chatId" | "onImageLoad"> {
  image: ImageActivity;
  title: string;
}

function ToolImageFields({ image, title, ...place }: ToolImageFieldsProps) {
  const { t } = useTranslation();
  const { references, prompt, editing, path } = image;
  const facts = imageFacts(image);
  const referencesKey =
    references.length > 1
      ? "activity.imageReferences"
      : editing
        ? "activity.imageOriginal"
        : "activity.imageReference";
  if (references.length === 0 && !prompt && !path && !facts) return null;
  return (
    <dl className="detail-fields">
      {references.length > 0 && (
        <div>
          <dt>{t(referencesKey)}</dt>
          <dd className="image-references">
            {references.map((reference, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- a picture may be given twice
              <Reference key={index} path={reference} {...place} />
            ))}
          </dd>
        </div>
      )}
      {prompt && (
        <div>
          <dt>{t("activity.imagePrompt")}</dt>
          <dd dir="auto">{prompt}</dd>
        </div>
      )}
      {(path || facts) && (
        <div>
          <dt>{t("activity.imageOutput")}</dt>
          <dd>
            {path && <ImageButton path={path} title={title} {...place} />}
            {facts && <span className="image-facts">{facts}</span>}
          </dd>
        </div>
      )}
    </dl>
  );
}

function Reference({ path, ...place }: { path: string } & Pick<ToolRowProps, "chatId">) {
  const name = shortenUuidName(pathBaseName(path));
  if (isAbsolutePath(path) && isImagePath(path)) {
    return <ImageButton path={path} title={name} isPicture {...place} />;
  }
  return <code dir="ltr">{name}</code>;
}

interface ImageButtonProps extends Pick<ToolRowProps, "chatId" | "onImageLoad"> {
  path: string;
  title: string;
  /** Shows the picture itself, small. */
  isPicture?: boolean;
}

function ImageButton({ path, title, isPicture, chatId, onImageLoad }: ImageButtonProps) {
  const { t } = useTranslation();
  const [isLarge, setLarge] = useState(false);
  const label = isPicture ? title : [t("activity.imageViewOutput"), title].join(" · ");
  return (
    <>
      <button
        type="button"
        className={isPicture ? "image-reference" : "image-output"}
        aria-label={label}
        data-tooltip={title}
        onClick={() => setLarge(true)}
      >
        {isPicture ? (
          <ChatImage chatId={chatId} source={path} alt="" onLoad={onImageLoad} />
        ) : (
          <>
            <Icon name="image" />
            {t("activity.imageViewOutput")}
          </>
        )}
      </button>
      {isLarge && (
        <ImageLightbox
          kind="image"
          title={title || t("activity.imageOutput")}
          chatId={chatId}
          source={path}
          filePath={path}
          onClose={() => setLarge(false)}
        />
      )}
    </>
  );
}
