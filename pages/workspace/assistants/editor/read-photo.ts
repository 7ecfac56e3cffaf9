import { loadPicture } from "../load-picture.ts";

/** In bytes. */
const largestFile = 4 * 1024 * 1024;
/** In pixels: a larger picture would only cost time wherever the face is shown. */
const longestSide = 1024;

export interface ReadPhoto {
  /** Base64 */
  data: string;
  /** Shows the photo. */
  address: string;
}

const addressOf = (file: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener("load", () => resolve(reader.result as string));
    reader.addEventListener("error", () => reject(reader.error));
    reader.readAsDataURL(file);
  });

async function shrunk(file: File, { naturalWidth, naturalHeight }: HTMLImageElement) {
  const scale = longestSide / Math.max(naturalWidth, naturalHeight);
  if (scale >= 1) return file;
  const bitmap = await createImageBitmap(file, {
    resizeWidth: Math.max(1, Math.round(naturalWidth * scale)),
    resizeHeight: Math.max(1, Math.round(naturalHeight * scale)),
    resizeQuality: "high",
  });
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(bitmap);
  return canvas.convertToBlob({ type: "image/webp", quality: 0.9 });
}

/** Rejects with what to tell the user, if anything: a key of the catalogue. */
export async function readPhoto(file: File): Promise<ReadPhoto> {
  if (file.size > largestFile) throw new Error("local.assistants.photoTooLarge");
  const whole = await addressOf(file);
  const photo = await shrunk(file, await loadPicture(whole));
  const address = photo === file ? whole : await addressOf(photo);
  return { address, data: address.slice(address.indexOf(",") + 1) };
}
