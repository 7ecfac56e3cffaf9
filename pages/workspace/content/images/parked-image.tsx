import { useLayoutEffect, useRef } from "react";
import type { ChatViewCaches } from "../../facts/caches/chat-view-caches.ts";
import { imageParkingOf } from "./image-parking.ts";
import type { ImageOptions, ShownImage } from "./image-parking.ts";

interface ParkedImageProps {
  resources: ChatViewCaches;
  options: ImageOptions;
}

/**
 * Shows a picture whose element is kept when this view goes. For another picture it needs another
 * key.
 */
export function ParkedImage({ resources, options }: ParkedImageProps) {
  const place = useRef<HTMLSpanElement>(null);
  const latest = useRef(options);
  const shown = useRef<ShownImage>(undefined);

  useLayoutEffect(() => {
    if (!resources.active) return undefined;
    const parking = imageParkingOf(resources);
    const image = parking.take(latest.current);
    shown.current = image;
    place.current?.append(image.element);
    if (image.isReady) latest.current.onLoad?.(image.element);
    return () => {
      shown.current = undefined;
      parking.release(image);
    };
  }, [resources]);

  useLayoutEffect(() => {
    latest.current = options;
    shown.current?.describe(options);
  });

  return <span ref={place} className="chat-image-host" />;
}
