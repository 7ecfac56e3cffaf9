import { textStart } from "@zundra/protocol/values";
import {
  attributeOf,
  decodeXmlText,
  elementsOf,
  type XmlElement,
} from "../office-preview/xml-text.ts";
import { longestText, type PageContent, readPageContent } from "./page-content.ts";

const nothing: PageContent = {
  title: "",
  description: "",
  siteName: "",
  author: "",
  publishedAt: "",
  text: "",
  pictures: [],
};

/** What stands at an address that is no page: a feed with its entries, other XML as it is. Nothing for a page. */
export function readXmlContent(text: string, address: string): PageContent | undefined {
  const start = text.slice(0, 2_000);
  if (/<(?:rss|feed|rdf:rdf)[\s>]/i.test(start)) return readFeed(text, address);
  const isPage = /<html[\s>]|<!doctype html/i.test(start) || !/^\s*<\?xml\s/.test(start);
  return isPage ? undefined : { ...nothing, text: textStart(text, longestText) };
}

const entryNames = ["item", "entry"];
const parts =
  "title link pubdate published updated date creator author encoded content description summary subtitle".split(
    " ",
  );

function readFeed(feed: string, address: string): PageContent {
  const xml = withoutData(feed);
  const entries: string[] = [];
  let length = 0;
  for (const { content } of elementsOf(xml, ...entryNames)) {
    const entry = textOfEntry(content, address);
    length += entry.length;
    if (length > longestText) break;
    entries.push(entry);
  }
  const [beginning = ""] = xml.split(/<(?:item|entry)[\s>]/i, 1);
  const head = partsOf(beginning);
  return {
    ...nothing,
    title: wordsOf(head.get("title"), address),
    description: wordsOf(head.get("description") ?? head.get("subtitle"), address),
    text: entries.join("\n\n"),
  };
}

/** The first of each that says something. A link can say it in its attributes; others than the entry's own don't count. */
function partsOf(xml: string): Map<string, XmlElement> {
  const found = new Map<string, XmlElement>();
  for (const element of elementsOf(xml, ...parts)) {
    const { name, attributes, content } = element;
    const isOwnLink =
      name === "link" && (attributeOf(attributes, "rel") ?? "alternate") === "alternate";
    if ((content.trim() || isOwnLink) && !found.has(name)) found.set(name, element);
  }
  return found;
}

function textOfEntry(xml: string, address: string): string {
  const entry = partsOf(xml);
  const words = (...names: string[]) =>
    names.map((name) => wordsOf(entry.get(name), address)).find(Boolean) ?? "";
  const link = attributeOf(entry.get("link")?.attributes ?? "", "href") ?? words("link");
  const facts = [
    link,
    words("pubdate", "published", "date", "updated"),
    words("creator", "author"),
  ];
  return [
    `## ${words("title") || link}`,
    facts.filter(Boolean).join(" · "),
    words("encoded", "content", "description", "summary"),
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** They hold text, a piece of a page that is written as text, or one as it is. */
function wordsOf(element: XmlElement | undefined, address: string): string {
  const content = element?.content.trim() ?? "";
  const html = content.includes("<") ? content : decodeXmlText(content);
  return html && readPageContent(html, address).text;
}

/** Writes as text what stands as it is, so that a mark in it is none of the feed. */
function withoutData(xml: string): string {
  const [start = "", ...parts] = xml.split("<![CDATA[");
  const written = parts.map((part) => {
    const end = part.indexOf("]]>");
    const data = part.slice(0, Math.max(0, end));
    return (
      data.replaceAll("&", "&amp;").replaceAll("<", "&lt;") + part.slice(end < 0 ? 0 : end + 3)
    );
  });
  return start + written.join("");
}
