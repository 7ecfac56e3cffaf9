import { createContext, useCallback, useContext } from "react";
import type { ReactNode } from "react";
import { useAssistants } from "../../kit/assistants/assistants-context.ts";
import { rowFrame, type RowProps } from "../../sidebar/sidebar-actions.ts";
import type { AssistantRow } from "../../sidebar/sidebar-rows.ts";
import { useTranslation } from "../../store/language.tsx";
import { AssistantEntitlementBanner } from "../entitlement-banner.tsx";

type NoteProps = RowProps<AssistantRow>;

interface SidebarNotes {
  /** The list has to know how high the text has become. */
  onHeight: (key: string, height: number) => void;
  /** Says why there can be no new assistant, or no longer. */
  toggleBanner: () => void;
}

export const SidebarNotesContext = createContext<SidebarNotes>({
  onHeight: () => undefined,
  toggleBanner: () => undefined,
});

/** For the element of a note. */
function useHeight(key: string) {
  const { onHeight } = useContext(SidebarNotesContext);
  return useCallback(
    (note: HTMLDivElement) => {
      const tell = () => onHeight(key, note.offsetHeight);
      tell();
      const observer = new ResizeObserver(tell);
      observer.observe(note);
      return () => observer.disconnect();
    },
    [key, onHeight],
  );
}

function Note({ children, ...props }: NoteProps & { children: ReactNode }) {
  const measure = useHeight(props.row.key);
  return (
    <div ref={measure} {...rowFrame(props)} className="assistants-note">
      {children}
    </div>
  );
}

export const BannerNote = (props: NoteProps) => (
  <Note {...props}>
    <AssistantEntitlementBanner compact />
  </Note>
);

/** Says that assistants are missing. */
export function FailureNote(props: NoteProps) {
  const { t } = useTranslation();
  const { listFailed, refresh } = useAssistants();
  return (
    <Note {...props}>
      <output className="assistants-failure">
        <span>{t(listFailed ? "ui.40bcf116d641" : "assistants.restoreFailed")}</span>
        <button
          type="button"
          className="button"
          tabIndex={props.tabIndex}
          onClick={() => void refresh()}
        >
          {t("common.retry")}
        </button>
      </output>
    </Note>
  );
}
