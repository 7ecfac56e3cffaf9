import type { Translate } from "@zundra/localization/strings";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { assistantSummary } from "../../facts/assistant-words.ts";
import type { AssistantsState } from "../../kit/assistants/assistants-context.ts";
import type { PaletteEntry } from "./palette-entries.ts";

interface MateTools {
  assistants: AssistantsState;
  /** Archived ones too. */
  includeArchived: boolean;
  t: Translate;
  close: () => void;
}

/** The account's assistants, and the way to a new one. */
export function mateEntries({ assistants, includeArchived, t, close }: MateTools): PaletteEntry[] {
  const { bots, archivedBots, loadedUid, openChat, openEditor, Face } = assistants;
  if (loadedUid === null) return [];
  const entryOf = (bot: PersonalBot, isArchived = false): PaletteEntry => {
    const { id, name, inboundEmailAlias = "", soulMarkdown, primaryChatId } = bot;
    const summary = assistantSummary(soulMarkdown);
    const about = inboundEmailAlias || summary;
    const meta = [isArchived && t("search.isArchived"), about].filter(Boolean).join(" · ");
    return {
      id: `mate:${id}`,
      section: "mates",
      title: name,
      ...(meta && { meta }),
      icon: "bot",
      ...(Face && { face: <Face bot={bot} size={18} /> }),
      keywords: [inboundEmailAlias, summary, "mate assistant 伙伴 助理"].join(" "),
      run: () => {
        close();
        void openChat(primaryChatId);
      },
    };
  };
  return [
    {
      id: "action:new-mate",
      section: "actions",
      title: t("assistants.new"),
      icon: "users",
      keywords: "new mate personal assistant bot create 新建伙伴 新建助理 个人助理",
      run: () => {
        close();
        openEditor("new");
      },
    },
    ...bots.map((bot) => entryOf(bot)),
    ...(includeArchived ? archivedBots.map((bot) => entryOf(bot, true)) : []),
  ];
}
