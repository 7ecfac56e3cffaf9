import { useContext } from "react";
import type { ReactNode } from "react";
import type { LinkToken } from "../../facts/markdown/tokens.ts";
import { EmbedCard } from "../embeds/embed-card.tsx";
import { ProseContext } from "../markdown/prose.ts";
import { FileChip } from "./file-chip.tsx";
import { linkKindOf } from "./link-kinds.ts";
import { CitationBadge, RedirectLink, WebLink } from "./web-link.tsx";

interface LinkChipProps {
  token: LinkToken;
  /** The words of the link, drawn. */
  label: ReactNode;
  /** Its number, when it stands for a source. */
  citation: number | undefined;
  isAfterCjkClose: boolean;
  /** It is the first link of the message to a film or song. */
  isEmbed: boolean;
}

/** A link in a text, as what it leads to. */
export function LinkChip(props: LinkChipProps) {
  const { token, label, citation, isAfterCjkClose, isEmbed } = props;
  const { chatId } = useContext(ProseContext);
  const { file, external, redirect, embed } = linkKindOf(token);
  if (isEmbed && embed) return <EmbedCard embed={embed} title={token.text} chatId={chatId} />;
  if (file) return <FileChip token={token} file={file} label={label} />;
  if (citation !== undefined) {
    return <CitationBadge token={token} number={citation} isAfterCjkClose={isAfterCjkClose} />;
  }
  if (redirect) return <RedirectLink token={token} />;
  return <WebLink token={token} external={external} label={label} />;
}
