import { rasterMime } from "@zundra/system/raster-mime";

const types: Readonly<Record<string, string>> = {
  ".wav": "audio/wav",
  ".mp3": "audio/mpeg",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".ogg": "audio/ogg",
  ".opus": "audio/ogg",
  ".flac": "audio/flac",
  ".aif": "audio/aiff",
  ".aiff": "audio/aiff",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".mov": "video/quicktime",
  ".webm": "video/webm",
  ".avi": "video/avi",
  ".mpg": "video/mpeg",
  ".mpeg": "video/mpeg",
  ".3gp": "video/3gpp",
  ".wmv": "video/wmv",
  ".flv": "video/x-flv",
  ".pdf": "application/pdf",
  ".heic": "image/heic",
  ".heif": "image/heif",
};

const accepted: Readonly<Record<string, RegExp>> = {
  inspect_images: /^image\//,
  inspect_audio: /^(?:audio|video)\//,
  inspect_video: /^video\//,
  read_document: /^(?:application\/pdf|image\/)/,
};

/** What a file is by its content, where that shows; nothing for what the tool's models don't take. */
export function mediaTypeFor(tool: string, bytes: Uint8Array, extension: string, given: string) {
  const isPdf = Buffer.from(bytes.subarray(0, 5)).toString("latin1") === "%PDF-";
  const found = rasterMime(bytes) ?? (isPdf ? "application/pdf" : types[extension.toLowerCase()]);
  const type = found ?? given;
  // A picture is known by its content alone.
  const isLie = /^image\/(?:png|jpeg|gif|webp)$/.test(type) && !rasterMime(bytes);
  return !isLie && type !== "image/gif" && accepted[tool]?.test(type) ? type : undefined;
}
