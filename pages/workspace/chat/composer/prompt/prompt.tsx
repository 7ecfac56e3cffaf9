import { useEffect, useMemo, useRef, useState } from "react";
import type { ClipboardEventHandler, KeyboardEvent } from "react";
import { afterPaint } from "../../../kit/after-paint.ts";
import { useActiveAssistant, useMates } from "../../../kit/assistants/assistants-context.ts";
import { fieldReading, textDirection } from "../../../kit/reading/reading-script.ts";
import type { ComposerSession } from "../../../store/composer/composer-session.ts";
import { focusPrompt } from "../../../store/composer/focus-prompt.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { MentionBackdrop } from "../../mentions/mention-backdrop.tsx";
import { useComposerState } from "../use-composer-state.ts";
import { useSend } from "../use-send.ts";
import { MentionList } from "./mention-list.tsx";
import { SlashSuggestions } from "./slash-suggestions.tsx";
import type { SuggestionKeys } from "./suggestion-keys.ts";
import { useDraftField } from "./use-draft-field.ts";
import { useProposals } from "./use-proposals.ts";

/** No more of a text decides its writing system. */
const sampleLength = 4096;
/**
 * Characters from which each key is felt. Such a text is higher than the field can get, so nobody has to measure it;
 * and it has one direction, where each paragraph of a shorter one has its own.
 */
const longText = 10_000;

function readingOf(sample: string, isLong: boolean) {
  const reading = fieldReading(sample);
  return isLong ? { ...reading, dir: textDirection(sample) } : reading;
}

interface PromptProps {
  onPaste: ClipboardEventHandler<HTMLTextAreaElement>;
}

function Prompt({ onPaste }: PromptProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { placeholder, takesEnter, isBlocked } = useComposerState();
  const assistant = useActiveAssistant()?.bot;
  const mates = useMates();
  const attachments = useWorkspaceValue((snapshot) => snapshot.attachments);
  const send = useSend();
  const text = useDraftField();
  const { field, draft } = text;
  const { slash, mention, ...proposals } = useProposals(text);
  const keys = useRef<SuggestionKeys>(null);
  const backdrop = useRef<HTMLDivElement>(null);
  const [activeOption, setActiveOption] = useState<string>();
  const sample = draft.slice(0, sampleLength);
  const isLong = draft.length > longText;
  const reading = useMemo(() => readingOf(sample, isLong), [sample, isLong]);
  const isOpen = slash !== undefined || mention !== undefined;

  useEffect(() => {
    const { activeElement } = document;
    if (activeElement === document.body || activeElement?.closest("[inert]")) {
      focusPrompt();
      return undefined;
    }
    // The page is laid out anew for it, and the chat that was chosen is to be seen before that.
    return afterPaint(() => {
      // Whatever is modal has the focus for a reason, and so has what took it meanwhile.
      const isTaken = document.activeElement !== activeElement;
      if (!isTaken && !activeElement?.closest("[aria-modal=true]")) focusPrompt();
    });
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey, nativeEvent } = event;
    // The keys of an input method are its own, also the last one, which some browsers send too late.
    if (nativeEvent.isComposing || nativeEvent.keyCode === 229) return;
    if (keys.current?.onKeyDown(event) || text.onHistoryKey(event)) return;
    if (key === "Escape" && store.getSnapshot().replyTarget) {
      event.preventDefault();
      store.composer.setReplyTarget(null);
    }
    if (key !== "Enter" || shiftKey) return;
    event.preventDefault();
    if (takesEnter) send();
  };

  const shared = { keys, onActive: setActiveOption, onDismiss: proposals.dismiss };
  return (
    <>
      {slash && <SlashSuggestions {...shared} commands={slash} onPick={proposals.pickCommand} />}
      {mention && (
        <MentionList
          key={mention.start}
          {...shared}
          query={mention.query}
          onPick={proposals.pickMention}
        />
      )}
      <div className="prompt-wrap">
        {!isLong && (
          <MentionBackdrop
            draft={draft}
            attachments={attachments}
            mates={mates}
            backdropRef={backdrop}
          />
        )}
        <textarea
          ref={field}
          id="prompt"
          rows={1}
          data-long={isLong || undefined}
          defaultValue={text.first}
          {...reading}
          aria-label={t("composer.label")}
          aria-autocomplete="list"
          aria-controls={isOpen ? "composer-context-options" : undefined}
          aria-activedescendant={isOpen ? activeOption : undefined}
          disabled={isBlocked}
          placeholder={
            assistant
              ? t("assistants.messagePlaceholder", { name: assistant.name })
              : t(placeholder)
          }
          onInput={text.onInput}
          onSelect={text.onSelect}
          onScroll={({ currentTarget }) => {
            if (backdrop.current) backdrop.current.scrollTop = currentTarget.scrollTop;
          }}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
        />
      </div>
    </>
  );
}

const numbers = new WeakMap<ComposerSession, number>();
let last = 0;

function numberOf(session: ComposerSession): number {
  const number = numbers.get(session) ?? (last += 1);
  numbers.set(session, number);
  return number;
}

/** Where the user writes. Each composer has a field of its own, so that none takes back another's text. */
export function PromptField(props: PromptProps) {
  const { store } = useWorkspace();
  return <Prompt key={useWorkspaceValue(() => numberOf(store.composer.session))} {...props} />;
}
