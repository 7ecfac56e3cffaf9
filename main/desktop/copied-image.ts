import type { Clipboard } from "@zundra/shell/desktop-shell";

const imageInHtml = /<img\b[^>]+src=/i;

/** Whether an image was copied, by itself or as part of a web page. */
export async function isImageCopied(clipboard: Clipboard): Promise<boolean> {
  const [image, html] = await Promise.all([clipboard.readImage(), clipboard.readHtml()]);
  return Boolean(image?.length) || imageInHtml.test(html);
}
