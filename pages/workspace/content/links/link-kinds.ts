import { groundingRedirectUrl } from "@zundra/protocol/addresses";
import { detectMediaEmbed } from "@zundra/protocol/media-embeds";
import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { classifyLink } from "../../facts/links/link-safety.ts";
import type { LinkToken } from "../../facts/markdown/tokens.ts";
import { parseFileReference } from "./file-reference.ts";
import type { FileReference } from "./file-reference.ts";

export interface LinkKind {
  file?: FileReference | undefined;
  /** The address of a website. */
  external?: string | undefined;
  /** An address that only leads to its source, through the search service. */
  redirect?: string | undefined;
  /** The official player of what the address shows. */
  embed?: MediaEmbed | undefined;
}

const kinds = new WeakMap<LinkToken, LinkKind>();

/** Where a link leads; found once for each. */
export function linkKindOf(token: LinkToken): LinkKind {
  const known = kinds.get(token);
  if (known) return known;
  const target = classifyLink(token.href);
  const external = target.kind === "external" ? target.value : undefined;
  const redirect = external && groundingRedirectUrl(external);
  const kind: LinkKind = {
    file: external === undefined ? parseFileReference(token.href) : undefined,
    external,
    redirect,
    embed: (external && !redirect && detectMediaEmbed(external)) || undefined,
  };
  kinds.set(token, kind);
  return kind;
}
