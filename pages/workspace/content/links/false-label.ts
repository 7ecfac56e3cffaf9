import { parseAddress } from "@zundra/protocol/addresses";
import { codeLanguageOf } from "../../facts/artifacts/languages.ts";

const countries = new Intl.DisplayNames("en", { type: "region", fallback: "none" });
const commonEndings = /^(?:com|org|net|edu|gov|mil|biz|info|dev|app|xyz|online|shop|bank)$/i;

/** Whether a name ends as those of websites do: "bank.de", not "array.map" and not "README.md". */
function isWebsite(name: string): boolean {
  const ending = name.slice(name.lastIndexOf(".") + 1);
  const isCountry = /^[a-z]{2}$/i.test(ending) && countries.of(ending.toUpperCase()) !== undefined;
  return commonEndings.test(ending) || (isCountry && !codeLanguageOf(name));
}

const address = /(?:https?:\/\/|www\.)([^\s/?#:]+)/i;
const nameAlone = /^[^\p{L}\d]*((?:[\p{L}\p{M}\d-]+\.)+[a-z]{2,})(?![\p{L}\d.(])/iu;
/** Letters behind these stand in the order in which they are read backwards. */
const reversed = /[\u202D\u202E]/;
export const isReversed = (label: string): boolean => reversed.test(label);

const hostOf = (name: string) => parseAddress(name)?.hostname.replace(/^www\./, "") ?? "";

/** Whether the words of a link name another website than the one that it opens. */
export function isFalseLabel(label: string, target: string): boolean {
  if (isReversed(label)) return true;
  // Wide letters and signs that look like a dot count as what they look like.
  const words = label.normalize("NFKC").replace(/\p{Cf}/gu, "");
  const [, alone] = nameAlone.exec(words) ?? [];
  const named = address.exec(words)?.[1] ?? (alone && isWebsite(alone) ? alone : undefined);
  if (named === undefined) return false;
  const [told, real] = [hostOf(`https://${named}`), hostOf(target)];
  return told !== real && !real.endsWith(`.${told}`);
}
