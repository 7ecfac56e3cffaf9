import { mostPixels } from "../content/images/smaller-image.ts";

/** Learns a picture's size without unpacking it. Rejects what is none, or would fill the memory: a small file may hold it. */
export const loadPicture = (address: string) =>
  new Promise<HTMLImageElement>((resolve, reject) => {
    const refuse = () => reject(new Error("local.assistants.photoFailed"));
    const image = new Image();
    image.addEventListener("error", refuse);
    image.addEventListener("load", () => {
      if (image.naturalWidth * image.naturalHeight > mostPixels) refuse();
      else resolve(image);
    });
    image.src = address;
  });
