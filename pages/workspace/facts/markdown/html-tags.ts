const setOf = (names: string) => new Set(names.split(" "));

/** Tags that only say how a word is meant. */
export const harmlessTags: ReadonlySet<string> = setOf(
  "abbr b bdi cite code del dfn em i ins kbd mark q rp rt ruby s samp small strong sub sup u var",
);

/** Tags that go with all that they hold. */
export const removedWithContents: ReadonlySet<string> = setOf(
  "audio canvas head iframe math noembed noframes noscript object script select style svg " +
    "template textarea title video xmp",
);

const otherTags = setOf(
  "a address area article aside base basefont bdo big blockquote body br button caption center " +
    "col colgroup data datalist dd details dialog dir div dl dt embed fieldset figcaption figure " +
    "font footer form frame frameset h1 h2 h3 h4 h5 h6 header hgroup hr html img input label " +
    "legend li link main map menu meta meter nav ol optgroup option output p param picture pre " +
    "progress search section slot source span strike summary table tbody td tfoot th thead time " +
    "tr track tt ul wbr",
);

/** Whether a name in angle brackets is HTML, and not a word that somebody put there. */
export const isHtmlTag = (name: string): boolean =>
  harmlessTags.has(name) || removedWithContents.has(name) || otherTags.has(name);

export interface HtmlTag {
  name: string;
  closes: boolean;
  attributes: string;
}

/** The tag that a text is; nothing for remarks and instructions. */
export function readTag(text: string): HtmlTag | undefined {
  const found = /^<(\/?)([a-z][a-z\d-]*)([^]*?)\/?>$/i.exec(text);
  if (!found) return undefined;
  const [, slash, name = "", attributes = ""] = found;
  return { name: name.toLowerCase(), closes: slash === "/", attributes };
}

/** The value of an attribute as it was written. */
export function attributeOf({ attributes }: HtmlTag, name: string): string | undefined {
  const pattern = new RegExp(String.raw`\s${name}\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))`, "i");
  const found = pattern.exec(attributes);
  return found?.[1] ?? found?.[2] ?? found?.[3];
}
