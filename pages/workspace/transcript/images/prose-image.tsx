import type { ImageToken } from "../markdown/tokens.ts";

/** A picture in a text. */
export function ProseImage({ token }: { token: ImageToken; isInline: boolean }) {
  return <span>{token.text}</span>;
}
