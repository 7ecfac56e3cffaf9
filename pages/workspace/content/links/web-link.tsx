import { useContext } from "react";
import type { ReactNode } from "react";
import { sourceAddress, sourceHostName } from "../../facts/links/source-labels.ts";
import type { LinkToken } from "../../facts/markdown/tokens.ts";
import { useResolvedSourceUrl } from "../../kit/sources/use-resolved-source.ts";
import { useSourceTitle } from "../../kit/sources/web-source.tsx";
import { WebLinkGlyph } from "../artifact-open-button.tsx";
import { tokensPlainText } from "../markdown/plain-text.ts";
import { ProseContext } from "../markdown/prose.ts";
import { isFalseLabel } from "./false-label.ts";
import { LinkElement } from "./link-element.tsx";

interface WebLinkProps {
  token: LinkToken;
  /** Nothing for an address that may not be opened. */
  external?: string | undefined;
  label: ReactNode;
}

/** A link to a website. */
export function WebLink({ token, external, label }: WebLinkProps) {
  const { open } = useContext(ProseContext);
  const isAddress = external !== undefined && /^https?:\/\//i.test(token.text.trim());
  const isFalse = external !== undefined && isFalseLabel(tokensPlainText([token]), external);
  return (
    <LinkElement
      href={external}
      className="markdown-url-link"
      tooltip={token.title || external || token.href}
      onOpen={() => open(token.href)}
    >
      {isFalse ? sourceAddress(external) : isAddress ? <PageTitle address={external} /> : label}
    </LinkElement>
  );
}

/** What a page is called, as soon as it is known. */
function PageTitle({ address }: { address: string }) {
  const { chatId } = useContext(ProseContext);
  return useSourceTitle("", address, chatId).title;
}

/** A link that only leads to its page through the search service. */
export function RedirectLink({ token }: Pick<WebLinkProps, "token">) {
  const { chatId, open } = useContext(ProseContext);
  const { url, pending } = useResolvedSourceUrl(token.href);
  const { title } = useSourceTitle(token.text, url ?? token.href, chatId);
  return (
    <LinkElement
      href={url}
      className="markdown-url-link"
      tooltip={url}
      busy={pending}
      onOpen={() => open(url ?? token.href)}
    >
      <WebLinkGlyph />
      {title}
    </LinkElement>
  );
}

interface CitationBadgeProps {
  token: LinkToken;
  number: number;
  isAfterCjkClose: boolean;
}

/** The number of a source, behind what it proves. */
export function CitationBadge({ token, number, isAfterCjkClose }: CitationBadgeProps) {
  const { chatId, open } = useContext(ProseContext);
  const { url, pending } = useResolvedSourceUrl(token.href);
  const address = url ?? token.href;
  const { title, detail } = useSourceTitle(token.text, address, chatId);
  const host = detail || sourceHostName(address);
  const isTold = title && host && title.toLowerCase() !== host.toLowerCase();
  const tooltip = isTold ? `${title} · ${host}` : title || host || address;
  const classes = "markdown-url-link is-citation-badge";
  return (
    <LinkElement
      href={url}
      className={isAfterCjkClose ? `${classes} is-after-cjk-close` : classes}
      data-citation={number}
      tooltip={tooltip}
      label={`${tooltip} [${number}]`.trim()}
      busy={pending}
      onOpen={() => open(address)}
    >
      <span className="markdown-citation-num">{number}</span>
    </LinkElement>
  );
}
