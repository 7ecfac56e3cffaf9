import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { WorkspaceState } from "../workspace-state.ts";

interface Change {
  id: string;
  /** Nothing for a project that goes. */
  fields?: Partial<ProjectRecord>;
}

/** The projects as the main process tells them, with what is being changed in them. */
export class ProjectRows {
  readonly #state: WorkspaceState;
  readonly #changes = new Set<Change>();
  #told: readonly ProjectRecord[] = [];

  constructor(state: WorkspaceState) {
    this.#state = state;
  }

  /** Takes the whole list. */
  read(projects: readonly ProjectRecord[]): void {
    this.#told = projects;
    this.#show();
  }

  /** One that was added or changed. */
  put(project: ProjectRecord): void {
    const others = this.#told.filter(({ id }) => id !== project.id);
    this.#told = [...others, project];
    this.#show();
  }

  /**
   * Shows a change while it is made. It is taken back when `make` fails or gives false, and then the answer
   * is false or the failure.
   */
  async change(change: Change, make: () => Promise<unknown>): Promise<boolean> {
    const isSameAccount = this.#state.noteAccount();
    this.#changes.add(change);
    this.#show();
    try {
      const isDone = (await make()) !== false;
      if (isDone) this.#told = withChange(this.#told, change);
      return isDone;
    } finally {
      this.#changes.delete(change);
      if (isSameAccount()) this.#show();
    }
  }

  forgetAccount(): void {
    this.#changes.clear();
    this.#told = [];
  }

  #show(): void {
    this.#state.commit({ projects: [...this.#changes].reduce(withChange, this.#told) });
  }
}

function withChange(projects: readonly ProjectRecord[], { id, fields }: Change) {
  if (!fields) return projects.filter((project) => project.id !== id);
  return projects.map((project) => (project.id === id ? { ...project, ...fields } : project));
}
