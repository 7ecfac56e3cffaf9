import type { FolderCheck } from "@zundra/protocol/records/device-bridge";
import type { ProjectRecord } from "@zundra/protocol/records/projects";

/** One that the user has let the account see. */
export interface GitHubRepository {
  url: string;
  name: string;
  private: boolean;
}

export interface NewProjectOptions {
  /** Its files are to be the same on every device. */
  cloudSync?: boolean;
  /** Those that stay here nevertheless. */
  excludedFiles?: readonly string[];
}

/** What projects of the cloud can do besides. Where this computer takes part, it must be able to. */
export interface CloudProjects {
  add: (folder: string, options?: NewProjectOptions) => Promise<ProjectRecord>;
  createCloud: (name: string) => Promise<ProjectRecord>;
  addRemote: (remoteUrl: string, name?: string) => Promise<ProjectRecord>;
  /** Those that the user chooses in the browser; none if they don't. */
  connectGitHub: () => Promise<readonly GitHubRepository[]>;
  /** Makes a new folder in the user's home. */
  createLocalFolder: () => Promise<string>;
  /** What is to be known of a folder before its files go to the cloud. */
  preflight: (folder: string) => Promise<FolderCheck>;
  enableCloud: (projectId: string, excludedFiles: readonly string[]) => Promise<void>;
  /** From now on its files stay where they are. */
  keepFilesLocal: (workspaceId: string) => Promise<void>;
  /** Brings its files to this computer. False when the user has changed their mind; so with the next two. */
  checkout: (projectId: string) => Promise<boolean>;
  linkGit: (projectId: string) => Promise<boolean>;
  /** The same, and they leave the cloud. */
  useLocal: (projectId: string) => Promise<boolean>;
  /** Brings what was changed elsewhere into the folder here. */
  applyLocally: (projectId: string) => Promise<{ synced: number; branch: string | null }>;
}
