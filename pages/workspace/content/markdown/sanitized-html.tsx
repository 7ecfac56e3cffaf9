import { useContext, useMemo } from "react";
import type { SyntheticEvent } from "react";
import { isHtmlTag } from "../../facts/markdown/html-tags.ts";
import { LoadedPart, useLoadedPart } from "../../kit/loaded-part.ts";
import { ProseContext } from "./prose.ts";

const cleaner = new LoadedPart(() => import("./clean-html.ts"));

interface SanitizedHtmlProps {
  text: string;
  block: boolean;
}

/** HTML of an agent. What only looks like it, as "<YourName>", is shown as it stands. */
export function SanitizedHtml({ text, block }: SanitizedHtmlProps) {
  const { open } = useContext(ProseContext);
  const cleaning = useLoadedPart(cleaner);
  const name = /^\s*<\/?([a-z][\w-]*)/i.exec(text)?.[1];
  const isHtml = !name || isHtmlTag(name.toLowerCase());
  const html = useMemo(() => (isHtml && cleaning?.cleanHtml(text)) || "", [cleaning, isHtml, text]);

  const follow = (event: SyntheticEvent) => {
    const link = event.target instanceof Element ? event.target.closest("a") : null;
    const address = link?.dataset.groundingSource ?? link?.getAttribute("href");
    if (!link) return;
    event.preventDefault();
    if (address) open(address);
  };

  const Place = block ? "div" : "span";
  if (!isHtml) return <Place dir="auto">{text}</Place>;
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the links inside are what is pressed
    <Place
      className="markdown-html"
      dir={block ? "auto" : undefined}
      onClick={follow}
      onAuxClick={follow}
      onKeyDown={(event) => {
        if (event.key === "Enter" && event.target instanceof HTMLAnchorElement) follow(event);
      }}
      // oxlint-disable-next-line react/no-danger -- it was cleaned
      dangerouslySetInnerHTML={{ __html: html }}
    />
  );
}
