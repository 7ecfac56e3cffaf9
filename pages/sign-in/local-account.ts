import "./fresh-page.ts";
import { cleanLanguage, speakLanguage } from "./page-language.ts";
import { type TextKey, texts } from "./texts.ts";

const text = await speakLanguage(cleanLanguage(new URLSearchParams(location.search).get("lang")));
for (const element of document.querySelectorAll<HTMLElement>("[data-text]")) {
  const key = element.dataset["text"] ?? "";
  if (Object.hasOwn(texts, key)) element.textContent = text(key as TextKey);
}

let isSent = false;
document.querySelector("form")?.addEventListener("submit", (event) => {
  // The second half of a double click would ask for a second sign-in, which the program refuses.
  if (isSent) event.preventDefault();
  isSent = true;
});
