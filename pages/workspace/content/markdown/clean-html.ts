import { t } from "@zundra/localization/strings";
import { groundingRedirectUrl, isGroundingRedirectHost } from "@zundra/protocol/addresses";
import DOMPurify from "dompurify";
import { mentionsRedirectHost, sourceAddress } from "../../facts/links/source-labels.ts";
import { harmlessTags } from "../../facts/markdown/html-tags.ts";
import { markReadingScripts } from "../../kit/reading/mark-reading-scripts.ts";
import { isFalseLabel } from "../links/false-label.ts";

const tags =
  "a address article aside big blockquote br caption center col colgroup dd details div dl dt " +
  "figcaption figure footer h1 h2 h3 h4 h5 h6 header hr li main ol p pre section span strike " +
  "summary table tbody td tfoot th thead time tr tt ul wbr";

/** Nothing by which a text could look like, name or cover a part of the program. */
const attributes =
  "abbr align cite colspan datetime dir headers href lang open reversed rowspan scope span start " +
  "title value";

const rules = {
  ALLOWED_TAGS: [...tags.split(" "), ...harmlessTags],
  ALLOWED_ATTR: attributes.split(" "),
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
};

/** HTML that an agent wrote, without all that could run, load or submit anything. */
export function cleanHtml(html: string): string {
  const template = document.createElement("template");
  template.innerHTML = markReadingScripts(DOMPurify.sanitize(html, rules));
  for (const element of template.content.querySelectorAll("[title]")) {
    if (isGroundingRedirectHost(element.getAttribute("title"))) element.removeAttribute("title");
  }
  for (const link of template.content.querySelectorAll("a[href]")) {
    const address = link.getAttribute("href") ?? "";
    const redirect = groundingRedirectUrl(address);
    if (!redirect) {
      if (isFalseLabel(link.textContent, address))
        link.textContent = sourceAddress(address) || address;
      continue;
    }
    link.removeAttribute("href");
    link.setAttribute("data-grounding-source", redirect);
    link.setAttribute("role", "link");
    link.setAttribute("tabindex", "0");
    if (mentionsRedirectHost(link.textContent)) link.textContent = t("turn.diagramSource");
  }
  return template.innerHTML;
}
