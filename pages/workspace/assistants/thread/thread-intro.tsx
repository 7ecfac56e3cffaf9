import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { CSSProperties } from "react";
import { useActiveAssistant, useAssistants } from "../../kit/assistants/assistants-context.ts";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { portraitTone } from "../../kit/assistants/portraits.ts";
import { hasCjkIdeographs } from "../../kit/menus/menu-items.ts";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ProfileButton } from "../avatar-button.tsx";
import { AssistantBrandLogo } from "../reach/brand-logo.tsx";
import { InboxHandleButton } from "../reach/inbox-button.tsx";

const brands = ["telegram", "slack", "discord", "google"] as const;

/** Each has a text of its own for the composer. */
const starters = [
  ["listCheck", "local.assistants.priorities"],
  ["compose", "local.assistants.reply"],
  ["globe", "local.assistants.research"],
] as const satisfies readonly (readonly [IconName, string])[];

/** The one through whom mail reaches all of them. */
export function isMainAssistant(bot: PersonalBot, bots: readonly PersonalBot[]): boolean {
  const main = bots.find(({ roleKind }) => roleKind === "chief-of-staff") ?? bots[0];
  return main ? main.id === bot.id : bot.roleKind === "chief-of-staff";
}

/** The head of a conversation in which nothing has been said. */
export function AssistantThreadIntro() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const assistant = useActiveAssistant();
  const { bots, refresh } = useAssistants();
  if (!assistant) return null;
  const { bot, avatar } = assistant;
  const tone = portraitTone(bot);
  const light = tone && ({ "--tone": `var(--glow-${tone})` } as CSSProperties);

  /** What is written already stays. */
  const begin = (prompt: string) => {
    const draft = store.getSnapshot().draft.trimEnd();
    store.composer.setDraft(draft ? `${draft}\n${prompt}` : prompt);
    focusPrompt();
    requestAnimationFrame(focusPrompt);
  };
  return (
    <div className="assistant-intro">
      <ProfileButton
        className={light && "has-light"}
        style={light || undefined}
        label={t("ui.286d83d11187")}
        bot={bot}
        avatar={avatar}
        size={76}
      />
      <h2 dir="auto" data-cjk={hasCjkIdeographs(bot.name) || undefined}>
        {bot.name}
      </h2>
      {isMainAssistant(bot, bots) && (
        <InboxHandleButton bot={bot} onClaimed={() => void refresh()} />
      )}
      <fieldset className="starters" aria-label={t("ui.00ef0d057422")}>
        {starters.map(([icon, title]) => (
          <button key={icon} type="button" onClick={() => begin(t(`${title}Prompt`))}>
            <Icon name={icon} />
            <span>{t(title)}</span>
            <Icon name="arrowUpRight" />
          </button>
        ))}
      </fieldset>
      <button
        type="button"
        className="intro-reach"
        onClick={() => store.ui.setUi({ settingsOpen: true, settingsTab: "mates" })}
      >
        <span className="brand-marks">
          {brands.map((brand) => (
            <AssistantBrandLogo key={brand} brand={brand} />
          ))}
        </span>
        <span>{t("ui.72f908e983b0")}</span>
        <Icon name="chevronRight" />
      </button>
    </div>
  );
}
