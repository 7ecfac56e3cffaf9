import { memo } from "react";
import type { MouseEvent } from "react";
import { projectKindIcon } from "../facts/icons/project-kind-icon.ts";
import { withVisibleMarks } from "../facts/visible-marks.ts";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { hasCjkIdeographs } from "../kit/menus/menu-items.ts";
import { isCurrentProject } from "../menus/projects/project-menus.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspaceValue } from "../store/workspace-context.tsx";
import { HiddenAttention } from "./hidden-attention.tsx";
import { rowFrame, type RowProps, useSidebarActions } from "./sidebar-actions.ts";
import type { ProjectGroup } from "../store/projects/project-group.ts";
import type { GroupRow } from "./sidebar-rows.ts";

function Actions({ project, tabIndex }: { project: ProjectGroup; tabIndex: number }) {
  const { t } = useTranslation();
  const { menus, openProject } = useSidebarActions();
  const { id, name, state } = project;
  return (
    <span className="sidebar-actions project-action">
      <IconButton
        icon="more"
        className="project-menu-btn"
        label={t("shell.projectActions", { name })}
        aria-haspopup="menu"
        aria-expanded="false"
        tabIndex={tabIndex}
        onClick={(event) => menus.projectRowMenu(project, event.currentTarget)}
      />
      {!state && (
        <IconButton
          icon="plus"
          label={t("shell.newProjectChat")}
          tabIndex={tabIndex}
          onClick={() => openProject(id)}
        />
      )}
    </span>
  );
}

/** The heading of a project, or of the pinned chats of one. */
export const SidebarGroupRow = memo(function SidebarGroupRow(props: RowProps<GroupRow>) {
  const { row, marks, tabIndex } = props;
  const { name, foldKey, project, isOpen, canFold, hidden } = row;
  const { t } = useTranslation();
  const { menus, store, openProject } = useSidebarActions();
  // Its open chat would show where one is; without one, or folded, the heading does.
  const isActive = useWorkspaceValue(
    (snapshot) =>
      project !== undefined &&
      (snapshot.selected === null || !isOpen) &&
      isCurrentProject(snapshot, project),
  );

  const press = () => {
    if (canFold) {
      const { collapsedProjects } = store.getSnapshot();
      const others = collapsedProjects.filter((key) => key !== foldKey);
      store.ui.setUi({ collapsedProjects: isOpen ? [...others, foldKey] : others });
    } else if (project && !project.state) openProject(project.id);
  };
  const openMenu = (event: MouseEvent<HTMLElement>) => {
    const button = event.currentTarget.querySelector<HTMLElement>(".project-menu-btn");
    if (!project || !button) return;
    event.preventDefault();
    menus.projectRowMenu(project, button, { x: event.clientX, y: event.clientY });
  };
  return (
    <div
      {...rowFrame(props)}
      className={`project-heading${isActive ? " active" : ""}${marks}`}
      role="presentation"
      onContextMenu={openMenu}
    >
      <button
        type="button"
        className="project-toggle"
        data-cjk={hasCjkIdeographs(name) || undefined}
        aria-expanded={canFold ? isOpen : undefined}
        tabIndex={tabIndex}
        onClick={press}
      >
        <Icon name={projectKindIcon(project ?? row.place)} />
        <span className="project-name" dir="auto">
          {withVisibleMarks(name)}
        </span>
        {project?.pinned && (
          <>
            <Icon name="pin" className="project-pin" />
            <span className="visually-hidden">{t("shell.pinned")}</span>
          </>
        )}
        {canFold && <Icon name="chevronDown" className="fold" />}
        <HiddenAttention chatIds={hidden} />
      </button>
      {project && <Actions project={project} tabIndex={tabIndex} />}
    </div>
  );
});
