import { cleanLanguage, speakLanguage } from "./page-language.ts";
import { type TextKey, texts } from "./texts.ts";

const text = await speakLanguage(cleanLanguage(new URLSearchParams(location.search).get("lang")));
for (const element of document.querySelectorAll<HTMLElement>("[data-text]")) {
  const key = element.dataset["text"] ?? "";
  if (Object.hasOwn(texts, key)) element.textContent = text(key as TextKey);
}
