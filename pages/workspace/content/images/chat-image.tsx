import { parseAddress } from "@zundra/protocol/addresses";
import { isToldAddress } from "@zundra/protocol/told-addresses";
import { memo, useMemo, useState } from "react";
import type { ReactNode } from "react";
import { fileCacheKey } from "../../facts/caches/chat-view-caches.ts";
import { parseErrorMarker } from "../../facts/errors/error-markers.ts";
import { classifyImageSource } from "../../facts/links/link-safety.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { chatViewCachesOf } from "../../store/chat-view-resources.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { ParkedImage } from "./parked-image.tsx";
import "./chat-image.css";

interface ChatImageProps {
  chatId: string;
  source: string;
  imageReadId?: string | undefined;
  /** When its file had last changed, where that is known: a later one is another picture. */
  modified?: number | undefined;
  alt?: string | undefined;
  title?: string | undefined;
  onLoad?: ((image: HTMLImageElement) => void) | undefined;
  /** Shown in place of a picture that can't be; as a function, it gets the reason as a text. */
  fallback?: ReactNode | ((message: string) => ReactNode);
  /** The user wants to see it, wherever it comes from. */
  isAsked?: boolean | undefined;
}

interface Failure {
  key: string;
  messageKey: string;
  /** The agent may have been making the file just then. */
  isPassing: boolean;
  /** How often it has failed. */
  count: number;
}

function messageKeyOf(error: unknown): string {
  const kind = parseErrorMarker(error);
  if (kind === "file") return "error.imageMissing";
  return kind === "scope" || kind === "permission"
    ? "feedback.permission.body"
    : "error.imageUnavailable";
}

const isBusy = (status: string | undefined) => status === "running" || status === "waiting";

const webAddressOf = (source: string) => {
  const target = classifyImageSource(source);
  return target.kind === "direct" && /^https:/i.test(target.value) ? target.value : undefined;
};

/** What stands in for a picture from the web that must not load by itself, until it is pressed. */
export function useWebImage(source: string): ReactNode {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const [asked, setAsked] = useState<string>();
  const address = webAddressOf(source);
  const isTold = useMemo(
    () => address === undefined || isToldAddress(store.getSnapshot().chat, address),
    [store, address],
  );
  if (isTold || asked === address) return undefined;
  return (
    <button type="button" className="web-image-offer" onClick={() => setAsked(address)}>
      <Icon name="image" />
      {t("operation.viewImageAction")}
      <span>{parseAddress(address)?.host}</span>
    </button>
  );
}

/** A picture of a chat, wherever it comes from. */
export const ChatImage = memo(function ChatImage(props: ChatImageProps) {
  const {
    chatId,
    source,
    imageReadId,
    modified,
    alt = "",
    title,
    onLoad,
    fallback,
    isAsked,
  } = props;
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const isWorking = useWorkspaceValue(({ chat }) => chat?.id === chatId && isBusy(chat.status));
  const [failure, setFailure] = useState<Failure>();
  const offer = useWebImage(isAsked ? "" : source);

  const target = classifyImageSource(source);
  const address = target.kind === "blocked" ? source : target.value;
  const key = `${fileCacheKey(store, chatId, address)} ${imageReadId ?? ""} ${modified ?? ""}`;

  const isFailed = failure?.key === key && (!failure.isPassing || isWorking);
  if (target.kind === "blocked" || isFailed) {
    const message = t(isFailed ? failure.messageKey : "error.imageUnavailable");
    if (fallback !== undefined)
      return typeof fallback === "function" ? fallback(message) : fallback;
    return (
      <span className="artifact-image-unavailable">
        <Icon name="image" />
        {message}
      </span>
    );
  }
  if (offer) return offer;

  const image = store.api?.chats?.image;
  const load = async () => {
    if (!image) throw new Error("Image preview unavailable.");
    const preview = await image(chatId, address, imageReadId);
    if (classifyImageSource(preview).kind === "direct") return preview;
    throw new Error("Unsupported image preview response.");
  };
  const options = {
    key,
    source: address,
    direct: target.kind === "direct",
    canProxy: webAddressOf(source) !== undefined && image !== undefined,
    load,
    alt,
    title,
    onLoad,
    onError: (error: unknown) =>
      setFailure((before) => ({
        key,
        messageKey: messageKeyOf(error),
        isPassing: isWorking,
        count: (before?.count ?? 0) + 1,
      })),
  };
  // After a passing failure it is tried anew.
  const attempt = `${failure?.count} ${key}`;
  return <ParkedImage key={attempt} resources={chatViewCachesOf(store)} options={options} />;
});
