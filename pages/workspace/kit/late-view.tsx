import type { ComponentType } from "react";
import { LoadedPart, useLoadedPart } from "./loaded-part.ts";

/** A view whose code is fetched when it is first shown. */
export function lateView<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  const part = new LoadedPart(load);
  return function LateView(props: Props) {
    const View = useLoadedPart(part);
    return View && <View {...props} />;
  };
}
