/** Larger ones hold the whole page still while they are drawn, which the program takes for a page that has failed. */
export const mostPixels = 100_000_000;

const shownPixels = 25_000_000;

/** The picture of a data address in a size that can be drawn, as another data address. Unpacked beside the page. */
export async function smallerImage(
  address: string,
  { naturalWidth, naturalHeight }: HTMLImageElement,
): Promise<string> {
  const scale = Math.sqrt(shownPixels / (naturalWidth * naturalHeight));
  const bitmap = await createImageBitmap(blobOf(address), {
    resizeWidth: Math.max(1, Math.round(naturalWidth * scale)),
    resizeHeight: Math.max(1, Math.round(naturalHeight * scale)),
    resizeQuality: "medium",
  });
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext("bitmaprenderer")?.transferFromImageBitmap(bitmap);
  const smaller = await canvas.convertToBlob();
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener("load", () => resolve(reader.result as string));
    reader.addEventListener("error", () => reject(new Error("Image preview unavailable.")));
    reader.readAsDataURL(smaller);
  });
}

function blobOf(address: string): Blob {
  const [, type, data] = /^data:(image\/[\w.+-]+);base64,(.*)$/s.exec(address) ?? [];
  if (data === undefined) throw new Error("Image preview unavailable.");
  const text = atob(data);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) bytes[at] = text.charCodeAt(at);
  return new Blob([bytes], { type });
}
