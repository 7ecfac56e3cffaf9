import { expect, test } from "vitest";
import { parseMarkdown } from "../../facts/markdown/parse-markdown.ts";
import { childTokens } from "../../facts/markdown/tokens.ts";
import { blockquoteAlertOf } from "./alerts.ts";
import { tokensPlainText } from "./plain-text.ts";

test.each([
  ["> [!NOTE]\n> Text", "note||Text"],
  ["> [!tip] Short title\n> Text", "tip|Short title|Text"],
  ["> [!WARNING]- This is a whole sentence.\n> Text", "warning||This is a whole sentence. Text"],
  ["> **[!danger]** Text", "caution||Text"],
  ["> [!IMPORTANT]\n>\n> - a\n> - b", "important||a b"],
  ["> Just a quote", undefined],
])("%j", (text, expected) => {
  const [quote] = parseMarkdown(text);
  const alert = blockquoteAlertOf(childTokens(quote && "tokens" in quote ? quote.tokens : []));
  const told =
    alert && [alert.kind, alert.customTitle, tokensPlainText(alert.bodyTokens)].join("|");
  expect(told).toBe(expected);
});
