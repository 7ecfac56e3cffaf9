import { useState } from "react";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AudioLayout } from "./audio-layout.tsx";
import { RevealMedia } from "./media-controls.tsx";
import { mediaTitle } from "./media-text.ts";
import { mediaKeyOf, useMediaSource } from "./use-media-source.ts";
import { VideoLayout } from "./video-layout.tsx";
import type { MediaPlayerProps } from "./player-props.ts";
import "./media-player.css";

/** Plays a sound or film of a chat. A file that has changed begins anew. */
export function LocalMediaPlayer(props: MediaPlayerProps) {
  const { store } = useWorkspace();
  const key = mediaKeyOf(store, props);
  return <MediaPlayer key={key} {...props} mediaKey={key} />;
}

function MediaPlayer({ mediaKey, ...props }: MediaPlayerProps & { mediaKey: string }) {
  const { chatId, path, dataUrl, kind, label } = props;
  const { t } = useTranslation();
  const { canvas } = useWorkspace().store;
  const [named] = useState(() => mediaTitle(path, label));
  const { source, isUnavailable, giveUp } = useMediaSource(mediaKey, props);
  const { title } = named;
  if (isUnavailable) {
    return (
      <output className="local-media-unavailable" data-file={title}>
        <span>
          <bdi>{title}</bdi> · {t("media.unavailable")}
        </span>
        <RevealMedia chatId={chatId} path={path} />
      </output>
    );
  }
  const onOpenCanvas = () => {
    if (path) {
      void canvas.openCanvasFile(chatId, path, { title, viewMode: "preview" });
    } else if (dataUrl) {
      canvas.openCanvas(
        { id: `media:${chatId}:${dataUrl}`, kind, title, dataUrl, chatId },
        "preview",
      );
    }
  };
  const Layout = kind === "audio" ? AudioLayout : VideoLayout;
  return (
    <Layout {...props} {...named} {...{ mediaKey, source, onOpenCanvas }} onUnplayable={giveUp} />
  );
}
