import { Lexer, Tokenizer } from "marked";
import type { Links, MarkedOptions, Token, Tokens, TokensList } from "marked";
import { opensAfterLetter, starCloser } from "./emphasis.ts";
import { readOwnBlock, ownBlockStart } from "./own-blocks.ts";
import { ownInlineStart, readOwnInline } from "./own-inlines.ts";
import { settleInlines } from "./settle-inlines.ts";
import type { MarkdownToken } from "./tokens.ts";

export type LinkDefinitions = Links;

/** Lists in lists and quotes in quotes beyond this depth are text: nobody reads them. */
const deepestBlock = 24;
const deepestInline = 32;
/** Nobody writes longer paragraphs; what is longer is shown as it is, or it would take minutes. */
const longestInline = 50_000;

/** A path of Windows as the target of a link or picture. */
const windowsTarget = /\]\(<?([a-z]:\\[^\s<>]*?)>?\)$/i;

class MarkdownTokenizer extends Tokenizer {
  /** In a path of Windows no backslash hides the sign behind it, as in "C:\me\.config". */
  override link(source: string) {
    const link = super.link(source);
    const [, path] = windowsTarget.exec(link?.raw ?? "") ?? [];
    return link && path ? { ...link, href: path } : link;
  }

  override emStrong(source: string, masked: string, before = "") {
    return super.emStrong(source, masked, opensAfterLetter(source, before) ? "" : before);
  }

  /** A line below makes a heading only of the paragraph above it, not of a block of ours. */
  override lheading(source: string) {
    return super.lheading(source.slice(0, ownBlockStart(source)));
  }

  /** One tilde lowers a character or means "about". */
  override del(source: string, masked: string, before?: string) {
    return source.startsWith("~~") ? super.del(source, masked, before) : undefined;
  }
}

class MarkdownLexer extends Lexer {
  #blockDepth = 0;
  #inlineDepth = 0;

  constructor(options: MarkedOptions, definitions: LinkDefinitions) {
    super(options);
    Object.assign(this.tokens.links, definitions);
    const { rules } = this.tokenizer;
    this.tokenizer.rules = { ...rules, inline: { ...rules.inline, emStrongRDelimAst: starCloser } };
  }

  override blockTokens(source: string, tokens?: Token[], clipped?: boolean): Token[];
  override blockTokens(source: string, tokens?: TokensList, clipped?: boolean): TokensList;
  override blockTokens(source: string, tokens: Token[] = [], clipped?: boolean): Token[] {
    if (this.#blockDepth >= deepestBlock) {
      if (source) tokens.push(asText(source));
      return tokens;
    }
    this.#blockDepth++;
    try {
      return super.blockTokens(source, tokens, clipped);
    } finally {
      this.#blockDepth--;
    }
  }

  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    if (this.#inlineDepth >= deepestInline || source.length > longestInline) {
      tokens.push(asText(source));
      return tokens;
    }
    this.#inlineDepth++;
    try {
      super.inlineTokens(source, tokens);
    } finally {
      this.#inlineDepth--;
    }
    settleInlines(tokens as MarkdownToken[]);
    return tokens;
  }
}

const asText = (source: string): Tokens.Text => ({ type: "text", raw: source, text: source });

type Extensions = NonNullable<MarkedOptions["extensions"]>;

const extensions: Extensions = {
  renderers: {},
  childTokens: {},
  block: [
    function (source) {
      const { lexer } = this;
      return readOwnBlock({
        source,
        lexInline: (text) => lexer.inline(text) as MarkdownToken[],
        lexBlocks: (text) => lexer.blockTokens(text, []) as MarkdownToken[],
      });
    },
  ],
  startBlock: [ownBlockStart],
  inline: [
    function (source, tokens) {
      const { lexer } = this;
      return readOwnInline({
        source,
        before: tokens.at(-1)?.raw ?? "",
        lexInline: (text) => lexer.inlineTokens(text) as MarkdownToken[],
      });
    },
  ],
  startInline: [ownInlineStart],
};

/** A text as tokens; `definitions` are the targets of links that stand elsewhere in it. */
export function lexMarkdown(text: string, definitions: LinkDefinitions = {}): MarkdownToken[] {
  const options: MarkedOptions = {
    gfm: true,
    breaks: false,
    extensions,
    tokenizer: new MarkdownTokenizer(),
  };
  return new MarkdownLexer(options, definitions).lex(text) as Token[] as MarkdownToken[];
}
