import { useLayoutEffect, useRef } from "react";
import type { ChatViewCaches } from "../../chat-view/chat-view-caches.ts";
import { imageParkingOf } from "./image-parking.ts";
import type { ImageOptions } from "./image-parking.ts";

interface ParkedImageProps {
  resources: ChatViewCaches;
  options: ImageOptions;
}

/** Shows a picture whose element is kept when this view goes. */
export function ParkedImage({ resources, options }: ParkedImageProps) {
  const place = useRef<HTMLSpanElement>(null);
  const latest = useRef(options);
  const image = useRef<ReturnType<ReturnType<typeof imageParkingOf>["take"]>>(undefined);
  const { key, alt, title } = options;

  useLayoutEffect(() => {
    latest.current = options;
    if (image.current?.options) image.current.options = options;
  });

  useLayoutEffect(() => {
    if (!resources.active) return undefined;
    const parking = imageParkingOf(resources);
    const taken = parking.take(latest.current);
    image.current = taken;
    place.current?.append(taken.element);
    if (taken.isReady) latest.current.onLoad?.(taken.element);
    return () => {
      image.current = undefined;
      parking.release(taken);
    };
  }, [resources, key]);

  useLayoutEffect(() => {
    const element = image.current?.element;
    if (!element) return;
    element.alt = alt;
    if (title) element.dataset.tooltip = title;
    else delete element.dataset.tooltip;
  }, [key, alt, title]);

  return <span ref={place} className="chat-image-host" />;
}
