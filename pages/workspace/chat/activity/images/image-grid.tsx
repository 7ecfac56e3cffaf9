import type { CSSProperties, ReactNode } from "react";
import { justifiedImageRows, singleImageSize } from "./image-rows.ts";
import type { ImageRow, ImageSize, RowHeights } from "./image-rows.ts";
import { usePlaceSize } from "./use-place-size.ts";
import "./image-figure.css";

interface PlacedImage {
  size: ImageSize;
  style: CSSProperties;
}

interface ImageGridProps {
  /** As far as they are known. */
  sizes: readonly (ImageSize | undefined)[];
  heights: (width: number) => RowHeights | undefined;
  /** A single picture is shown as large as it is, and not as one of a row. */
  isSingleLarge?: boolean;
  children: (index: number, placed: PlacedImage) => ReactNode;
}

const gap = 8;

function ratioOf(size: ImageSize | undefined): number {
  const ratio = size ? size.width / size.height : Number.NaN;
  return ratio > 0 && Number.isFinite(ratio) ? ratio : 4 / 3;
}

/**
 * Pictures in rows that fill the width. All stand in one element, so that none is made anew when it
 * comes into another row.
 */
export function ImageGrid({ sizes, heights, isSingleLarge = true, children }: ImageGridProps) {
  const [place, { width, windowHeight }] = usePlaceSize(720);
  const ratios = sizes.map(ratioOf);
  const [ratio = 1] = ratios;
  const isSingle = isSingleLarge && sizes.length === 1;
  const rows: ImageRow[] = isSingle
    ? [
        {
          indexes: [0],
          height: singleImageSize(ratio, width, sizes[0]?.width, windowHeight).height,
        },
      ]
    : justifiedImageRows(ratios, width, gap, heights(width));
  return (
    <div ref={place} className="image-mosaic">
      {rows.flatMap(({ indexes, height }, row) => {
        let start = 0;
        return indexes.map((index) => {
          const size = { width: height * (ratios[index] ?? 1), height };
          const style = { gridArea: `${row + 1} / 1`, marginInlineStart: start };
          start += size.width + gap;
          return children(index, { size, style });
        });
      })}
    </div>
  );
}
