import { basename, extname } from "node:path";

const images: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
};

const media: Readonly<Record<string, string>> = {
  ".wav": "audio/wav",
  ".mp3": "audio/mpeg",
  ".ogg": "audio/ogg",
  ".flac": "audio/flac",
  ".m4a": "audio/mp4",
  ".mp4": "video/mp4",
  ".mov": "video/quicktime",
  ".webm": "video/webm",
};

export const extensionOf = (path: string) => extname(path).toLowerCase();

export const imageTypeOf = (path: string): string | undefined => images[extensionOf(path)];

export function mediaTypeOf(path: string): string | undefined {
  const type = media[extensionOf(path)];
  // Spoken answers of Gemini come in a container for films.
  const isSpoken = type === "video/webm" && basename(path).startsWith("gemini-audio-");
  return isSpoken ? "audio/webm" : type;
}
