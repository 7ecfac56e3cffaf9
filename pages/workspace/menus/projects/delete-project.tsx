import { isChatActive } from "@zundra/protocol/chat-list";
import { projectHasPath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { useEffect, useState } from "react";
import { friendlyErrorText } from "../../facts/errors/error-feedback.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import type { MenuTools } from "../menu-tools.ts";
import { referencePathTooltip } from "../../facts/paths/references.ts";
import { useTranslation } from "../../store/language.tsx";
import type { DeletionPlan } from "../../store/projects/projects.ts";
import "./delete-project.css";

interface DeleteProjectBodyProps {
  cwd: string;
  /** How many chats go with it, as far as the page knows. */
  initialCount: number;
  planPromise: Promise<DeletionPlan>;
}

/** What would go with the project, and what keeps it from going. */
function DeleteProjectBody({ cwd, initialCount, planPromise }: DeleteProjectBodyProps) {
  const { t } = useTranslation();
  const [plan, setPlan] = useState<DeletionPlan>();
  const [error, setError] = useState("");

  useEffect(() => {
    let isShown = true;
    planPromise.then(
      (answer) => isShown && setPlan(answer),
      (failure) => isShown && setError(friendlyErrorText(failure, t)),
    );
    return () => {
      isShown = false;
    };
  }, [planPromise, t]);

  const count = plan?.chatIds.length ?? initialCount;
  const path = referencePathTooltip(plan?.cwd ?? cwd);
  const refusal = plan?.hasActiveChats ? t("deleteProject.busy") : error;
  return (
    <>
      <p className="prompt-message">
        {count > 0 ? t("deleteProject.body", { count }) : t("deleteProject.empty")}
      </p>
      {path && (
        <p className="project-path">
          <Icon name="folder" />
          <bdi>{path}</bdi>
        </p>
      )}
      {refusal && (
        <p className="project-refusal" role="alert">
          {refusal}
        </p>
      )}
    </>
  );
}

/** Asks before a project and its chats are deleted; refuses while an agent works in one of them. */
export function confirmDeleteProject(
  project: Pick<ProjectRecord, "id" | "name" | "cwd" | "state">,
  { store, t, dialog }: Pick<MenuTools, "store" | "t" | "dialog">,
): void {
  const { deleteInfo, delete: remove } = store.api?.projects ?? {};
  if (!deleteInfo || !remove) return;
  const { id, cwd } = project;
  const isArchived = project.state === "archived";
  const chats = store
    .getSnapshot()
    .chats.filter(({ archived }) => archived === isArchived)
    .filter((chat) => (chat.projectId ? chat.projectId === id : projectHasPath(project, chat.cwd)));
  const refuse = () => store.setNotice(t("deleteProject.busy"), true);
  if (chats.some(isChatActive)) {
    refuse();
    return;
  }

  let known: DeletionPlan | undefined;
  const planPromise = deleteInfo(id).then((plan) => (known = plan));
  dialog({
    title: t("deleteProject.title", { name: project.name }),
    content: <DeleteProjectBody cwd={cwd} initialCount={chats.length} planPromise={planPromise} />,
    confirm: t("deleteChat.confirm"),
    danger: true,
    submit: () => {
      if (known?.hasActiveChats) {
        refuse();
        return;
      }
      const deletion = known
        ? store.projects.deleteProject(known)
        : store.projects.deleteProject(
            { id, chatIds: chats.map((chat) => chat.id) },
            { planPromise },
          );
      // The store tells what goes wrong.
      deletion.catch(() => undefined);
    },
  });
}
