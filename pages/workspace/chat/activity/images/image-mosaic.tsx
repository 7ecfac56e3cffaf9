import { ArtifactImageFigure } from "./image-figure.tsx";
import type { ShownImage } from "./image-figure.tsx";
import { artifactRefKey } from "./artifact-ref.ts";
import { ImageGrid } from "./image-grid.tsx";
import type { ImageSize } from "./image-rows.ts";

/** How large pictures are, by the key of their path; kept by whoever shows them. */
export type ImageDimensions = ReadonlyMap<string, ImageSize>;

interface ImageMosaicProps {
  chatId: string;
  turnId?: string | undefined;
  images: readonly ShownImage[];
  dimensions: ImageDimensions;
  onMeasure: (key: string, size: ImageSize) => void;
  onImageLoad?: (() => void) | undefined;
}

const narrow = { target: 172, min: 112, max: 232 };
/** Three ordinary photographs fit beside each other in an answer. */
const wide = { target: 210, min: 128, max: 300 };

/** Pictures that belong together. */
export function ImageMosaic(props: ImageMosaicProps) {
  const { chatId, turnId, images, dimensions, onMeasure, onImageLoad } = props;
  const keys = images.map(({ path }) => artifactRefKey(path));
  return (
    <ImageGrid
      sizes={keys.map((key) => dimensions.get(key))}
      heights={(width) => (width < 480 ? narrow : wide)}
    >
      {(index, placed) => {
        const [image, key = ""] = [images[index], keys[index]];
        return (
          image && (
            <ArtifactImageFigure
              key={key}
              dimensions={dimensions.get(key)}
              onMeasure={(size) => onMeasure(key, size)}
              {...{ chatId, turnId, image, onImageLoad }}
              {...placed}
            />
          )
        );
      }}
    </ImageGrid>
  );
}
