const unavailable = "Image clipboard is unavailable";

const encode = (canvas: HTMLCanvasElement, message: string): Promise<Blob> =>
  new Promise((resolve, reject) => {
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error(message))), "image/png");
  });

interface Drawing {
  width: number;
  height: number;
  /** How many pixels are drawn for each of the picture's own. */
  scale?: number;
  /** Room around the picture, in its own pixels, and its colour. */
  padding?: number;
  ground?: string;
}

/** A picture on a ground of its own, as PNG. */
export async function imageToPng(image: CanvasImageSource, drawing: Drawing): Promise<Blob> {
  const { width, height, scale = 1, padding = 0, ground } = drawing;
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round((width + 2 * padding) * scale));
  canvas.height = Math.max(1, Math.round((height + 2 * padding) * scale));
  const context = canvas.getContext("2d");
  if (!context) throw new Error("Canvas context unavailable");
  if (ground) {
    context.fillStyle = ground;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context.drawImage(image, padding * scale, padding * scale, width * scale, height * scale);
  return encode(canvas, "PNG encode failed");
}

export async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  if (!/^(?:data|blob):/i.test(address)) image.crossOrigin = "anonymous";
  image.src = address;
  await image.decode().catch(() => {
    throw new Error("Failed to load image");
  });
  return image;
}

async function rasterise(address: string): Promise<Blob> {
  const image = await loadImage(address);
  return imageToPng(image, {
    width: image.naturalWidth || 800,
    height: image.naturalHeight || 600,
  });
}

export async function writePng(png: Blob | Promise<Blob>): Promise<void> {
  if (!("ClipboardItem" in window)) throw new Error(unavailable);
  await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
}

/**
 * Puts the picture at an address onto the clipboard. `load` gives it in another way, for when the page
 * may not read it.
 */
export async function copyImageToClipboard(
  address: string,
  load?: () => Promise<string>,
): Promise<void> {
  if (!address) throw new Error("Image unavailable");
  const png = await rasterise(address).catch(async (error: unknown) => {
    if (!load) throw error;
    return rasterise(await load());
  });
  await writePng(png);
}
