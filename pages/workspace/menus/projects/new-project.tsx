import type { MenuRow } from "../../kit/menus/menu-items.ts";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import type { NewProjectOptions } from "../../store/projects/cloud-projects.ts";
import type { MenuTools } from "../menu-tools.ts";
import { FolderConsent, isProtectedFolder } from "./folder-consent.tsx";
import { RepositoryField } from "./repository-field.tsx";

/** Whoever has a new project wants to write, as soon as its dialog has given the focus back. */
async function thenWrite(made: Promise<void>): Promise<void> {
  await made;
  requestAnimationFrame(focusPrompt);
}

/** The ways to a new project: a folder, and with a cloud workspace a name or a repository. */
export function newProjects({ store, t, dialog }: Pick<MenuTools, "store" | "t" | "dialog">) {
  const { chats, projects } = store.api ?? {};
  const { createCloud, connectGitHub, createLocalFolder, preflight, enableCloud } = projects ?? {};
  const canOpenFolder = Boolean(chats?.chooseFolder && projects?.add);

  const promptCloudProject = (): void =>
    dialog({
      title: t("shell.newCloudProjectTitle"),
      message: t("shell.newCloudProjectDesc"),
      label: t("shell.newCloudProjectLabel"),
      confirm: t("shell.createProject"),
      submit: (name) => thenWrite(store.projects.addCloudOrRemoteProject(name)),
    });

  const tellProtected = (): void =>
    dialog({
      title: t("shell.openLocal"),
      message: t("shell.protectedCloudFolder"),
      confirm: t("common.close"),
      submit: () => undefined,
      ...(createLocalFolder && {
        other: {
          icon: "newFolder" as const,
          label: t("shell.createDedicatedFolder"),
          async act() {
            const folder = await createLocalFolder();
            queueMicrotask(() => void openLocalProject(folder));
            return true;
          },
        },
      }),
    });

  const openLocalProject = async (given?: string): Promise<void> => {
    let folder: string | null | undefined;
    try {
      folder = given ?? (await chats?.chooseFolder?.());
    } catch (error) {
      if (isProtectedFolder(error)) tellProtected();
      else store.notices.notifyError(error);
      return;
    }
    if (!folder) return;
    const path = folder;
    let choice: NewProjectOptions = {};
    dialog({
      title: t("shell.openLocal"),
      confirm: t("shell.createProject"),
      content: (
        <FolderConsent
          folder={path}
          check={preflight}
          onProtected={tellProtected}
          onChange={(changed) => (choice = changed)}
        />
      ),
      submit: () => thenWrite(store.projects.addProjectAt(path, choice)),
    });
  };

  const connectGitProject = async (): Promise<void> => {
    try {
      const repositories = (await connectGitHub?.()) ?? [];
      let [chosen] = repositories.map(({ url }) => url);
      if (!chosen) return;
      dialog({
        title: t("shell.connectGit"),
        message: t("shell.gitProjectDesc"),
        confirm: t("common.connect"),
        content: <RepositoryField repositories={repositories} onChange={(url) => (chosen = url)} />,
        submit: () => thenWrite(store.projects.addCloudOrRemoteProject(chosen ?? "")),
      });
    } catch (error) {
      store.notices.notifyError(error);
    }
  };

  /** Without a way to share a folder there is nothing to ask about it. */
  const openFolder = () => void (enableCloud ? openLocalProject() : store.projects.addProject());

  const rows: MenuRow[] = [
    ...(createCloud
      ? [
          {
            id: "project:new-cloud",
            label: t("shell.projectTypeCloud"),
            description: t("shell.projectTypeCloudDesc"),
            icon: "cloud" as const,
            action: promptCloudProject,
          },
        ]
      : []),
    ...(canOpenFolder
      ? [
          {
            id: "project:new-local",
            label: t("shell.projectTypeLocal"),
            description: t("shell.projectTypeLocalDesc"),
            icon: "folder" as const,
            action: openFolder,
          },
        ]
      : []),
    ...(connectGitHub
      ? [
          {
            id: "project:new-git",
            label: t("shell.projectTypeGit"),
            description: t("shell.projectTypeGitDesc"),
            icon: "github" as const,
            action: connectGitProject,
          },
        ]
      : []),
  ];
  return {
    rows,
    promptCloudProject: createCloud && promptCloudProject,
    connectGitProject: connectGitHub && connectGitProject,
    openFolder: canOpenFolder ? openFolder : undefined,
  };
}
