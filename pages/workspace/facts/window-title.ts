import { t } from "@zundra/localization/strings";

const placeholders = new Set(["New chat", "Untitled chat"]);

/** The title of a chat that has none yet. */
export const isPlaceholderTitle = (title: string | null | undefined): boolean =>
  !title || placeholders.has(title);

/** What a window is called that shows the chat with this title. The program calls it the same. */
export function windowTitleFor(title: string): string {
  const shown = title.replace(/\s+/g, " ").trim();
  return t("window.title", { title: isPlaceholderTitle(shown) ? t("chat.untitled") : shown });
}
