import { memo, useContext } from "react";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { useTranslation } from "../store/language.tsx";
import { HiddenAttention } from "./hidden-attention.tsx";
import { rowFrame, type RowProps, useSidebarActions } from "./sidebar-actions.ts";
import { SidebarAssistantsContext } from "./sidebar-assistants.ts";
import type { SectionId, SectionRow } from "./sidebar-rows.ts";

export const sectionTitles: Readonly<Record<SectionId, string>> = {
  assistants: "assistants.title",
  pinned: "shell.pinned",
  projects: "shell.projects",
  chats: "sidebar.chats",
  archived: "sidebar.archivedCount",
};

export const SidebarSectionRow = memo(function SidebarSectionRow(props: RowProps<SectionRow>) {
  const { row, marks, tabIndex } = props;
  const { section, isOpen, canFold, hidden, count } = row;
  const { t } = useTranslation();
  const { menus, toggleSection } = useSidebarActions();
  const assistants = useContext(SidebarAssistantsContext);
  const title = t(sectionTitles[section], { count });
  return (
    <div {...rowFrame(props)} className={`sidebar-group-heading${marks}`}>
      {canFold ? (
        <button
          type="button"
          className="sidebar-group-toggle"
          aria-expanded={isOpen}
          tabIndex={tabIndex}
          onClick={() => toggleSection(section)}
        >
          {title}
          <Icon name="chevronDown" className="fold" />
          <HiddenAttention chatIds={hidden} />
        </button>
      ) : (
        <span className="sidebar-group-toggle">{title}</span>
      )}
      {section === "assistants" && assistants && (
        <span className="sidebar-actions is-shown">
          <assistants.Action tabIndex={tabIndex} />
        </span>
      )}
      {canFold && section === "projects" && (
        <span className="sidebar-actions">
          <IconButton
            icon="sliders"
            label={t("shell.sortProjects")}
            aria-haspopup="menu"
            aria-expanded="false"
            tabIndex={tabIndex}
            onClick={(event) => menus.sortMenu(event.currentTarget)}
          />
          {menus.canAddProject && (
            <IconButton
              icon="plus"
              label={t("shell.newProject")}
              tabIndex={tabIndex}
              onClick={menus.addNewProject}
            />
          )}
        </span>
      )}
    </div>
  );
});
