import type { ImageActivity } from "../activity-records.ts";

const kibibyte = 1024;
const mebibyte = kibibyte * kibibyte;

const rounded = (value: number) => value.toFixed(1).replace(/\.0$/, "");

function exactSize(size: number): string {
  if (size < kibibyte) return `${size} B`;
  const isSmall = size < 10 * kibibyte;
  if (size < mebibyte) {
    return `${isSmall ? rounded(size / kibibyte) : Math.round(size / kibibyte)} KB`;
  }
  return `${rounded(size / mebibyte)} MB`;
}

/** "PNG · 1.2 MB" */
export const imageFacts = ({ format, size }: ImageActivity): string =>
  [format, size !== undefined && exactSize(size)].filter(Boolean).join(" · ");
