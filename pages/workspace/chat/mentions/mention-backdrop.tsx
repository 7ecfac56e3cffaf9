import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ReactNode, Ref } from "react";
import { dominantReadingScript } from "../../kit/reading/reading-script.ts";
import { findMentionTokens, type Mates } from "./mention-tokens.ts";
import "./mention-text.css";

interface MentionBackdropProps {
  draft: string;
  attachments: readonly ChatAttachment[];
  mates?: Mates | undefined;
  /** For whoever keeps it where the text field has scrolled to. */
  backdropRef?: Ref<HTMLDivElement>;
}

/** Behind the text field it marks the mentions; its own letters aren't seen. */
export function MentionBackdrop({ draft, attachments, mates, backdropRef }: MentionBackdropProps) {
  const tokens = findMentionTokens(draft, attachments, mates);
  if (tokens.length === 0) return null;
  const isGone = (token: string) =>
    attachments.some(({ reference, unavailable }) => unavailable && reference?.token === token);

  const nodes: ReactNode[] = [];
  let from = 0;
  for (const { start, end, token, kind } of tokens) {
    const state = isGone(token) ? " is-unavailable" : "";
    nodes.push(
      draft.slice(from, start),
      <mark key={start} className={`composer-mention-hl is-${kind}${state}`}>
        {token}
      </mark>,
    );
    from = end;
  }
  nodes.push(draft.slice(from));
  // An empty last line has no height without a sign in it.
  if (draft.endsWith("\n")) nodes.push("\u200b");
  return (
    <div
      ref={backdropRef}
      className="composer-mention-backdrop"
      aria-hidden="true"
      {...dominantReadingScript(draft)}
    >
      {nodes}
    </div>
  );
}
