import { useState } from "react";
import type { MouseEvent, Ref } from "react";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { SlashCommand } from "./slash-commands.ts";
import { useActiveOption } from "./active-option.ts";
import { type SuggestionKeys, useSuggestionKeys } from "./suggestion-keys.ts";
import "../../mentions/composer-suggest.css";

interface SlashSuggestionsProps {
  keys: Ref<SuggestionKeys>;
  commands: readonly SlashCommand[];
  onActive: (option: string | undefined) => void;
  onPick: (command: SlashCommand) => void;
  onDismiss: () => void;
}

/** The commands that what was typed can become. */
export function SlashSuggestions(props: SlashSuggestionsProps) {
  const { keys, commands, onPick, onDismiss } = props;
  const { t } = useTranslation();
  const [chosen, setChosen] = useState(0);
  const active = Math.min(chosen, commands.length - 1);
  const pick = (index: number) => {
    const command = commands[index];
    if (command) onPick(command);
  };
  useActiveOption(active, props.onActive);
  useSuggestionKeys({
    keys,
    count: commands.length,
    active,
    move: setChosen,
    pick,
    dismiss: onDismiss,
  });

  const press = (index: number) => (event: MouseEvent) => {
    event.preventDefault();
    if (event.button === 0) pick(index);
  };
  return (
    <div className="composer-suggest" data-suggest-mode="slash">
      <div
        id="composer-context-options"
        className="suggest-list"
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- its rows are more than texts
        role="listbox"
        aria-label={t("composer.commands")}
      >
        {commands.map(({ id, icon, label, description }, index) => (
          <div
            key={id}
            id={`composer-context-${index}`}
            className="suggest-row"
            // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- the focus stays in the text field
            role="option"
            aria-selected={index === active}
            tabIndex={-1}
            onMouseMove={() => setChosen(index)}
            onMouseDown={press(index)}
          >
            <Icon name={icon} />
            <span className="suggest-name">{t(label)}</span>
            <span className="suggest-detail">{t(description)}</span>
            <kbd className="suggest-command">/{id}</kbd>
          </div>
        ))}
      </div>
    </div>
  );
}
