import { t } from "@zundra/localization/strings";
import type { TurnHappening } from "./runtime-contract.ts";

/** Tells of tool servers that turns have to do without: of each once in a chat. */
export class SilentServers {
  readonly #told = new Set<string>();

  tell(chatId: string, names: Iterable<string>, tell: (happening: TurnHappening) => void): void {
    const news = [...names].filter((name) => !this.#told.has(`${chatId} ${name}`));
    if (news.length === 0) return;
    for (const name of news) this.#told.add(`${chatId} ${name}`);
    const title = t("local.mcp.silent", { names: news.join(", ") });
    tell({ type: "notice", notice: { severity: "warning", title, description: "" } });
  }
}
