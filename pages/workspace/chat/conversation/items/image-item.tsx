import { TurnImages } from "../media/answer-images.tsx";
import type { ShownItem } from "../turn/turn-items.ts";
import { imagePathOf } from "../turn/turn-pieces.ts";

/** A picture that the agent looked at. */
export function ImageItem({ item }: { item: ShownItem }) {
  const path = imagePathOf(item);
  if (!path) return null;
  return (
    <div className="turn-images">
      <TurnImages images={[{ path, title: item.title }]} />
    </div>
  );
}
