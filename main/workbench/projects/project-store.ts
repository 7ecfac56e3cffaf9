import { randomUUID } from "node:crypto";
import { realpathSync, statSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import { normalizeProjectPath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord, textStart, trimmedText } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";

type InactiveState = NonNullable<ProjectRecord["state"]>;

const maximumNameLength = 120;

/** The named folders of the sidebar. Callers get copies and change projects only through this store. */
export class ProjectStore {
  readonly #path: string;
  #projects: ProjectRecord[];

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#path = join(root, "projects.json");
    this.#projects = readOrBeginAnew(this.#path, onProblem, () => readProjects(this.#path));
  }

  list(includeInactive = false): ProjectRecord[] {
    return structuredClone(this.#projects.filter(({ state }) => includeInactive || !state));
  }

  get(id: string): ProjectRecord {
    const project = this.#projects.find((candidate) => candidate.id === id);
    if (!project) throw new Error("Project not found.");
    return structuredClone(project);
  }

  /**
   * The project of an existing folder; one that was archived or removed is active again. A new one is called
   * `name`, or like its folder.
   */
  add(folder: unknown, name?: string): ProjectRecord {
    if (typeof folder !== "string" || !isAbsolute(folder) || !isFolder(folder)) {
      throw new UserError("error.gitFolder");
    }
    const cwd = realpathSync(folder);
    const known = this.#findFolder(cwd);
    if (known) return known.state ? this.setState(known.id) : structuredClone(known);
    const named = name !== undefined && { name: textStart(name, maximumNameLength) };
    return this.#append({ id: randomUUID(), ...describeFolder(cwd), ...named });
  }

  setState(id: string, state?: InactiveState): ProjectRecord {
    const { state: _previous, ...project } = this.get(id);
    return this.#replace({ ...project, ...(state && { state }) });
  }

  /** Notes that a folder is hidden, even one that no longer exists or was never added. */
  trackInactiveFolder(folder: string, state: InactiveState): ProjectRecord {
    const known = this.#findFolder(folder);
    if (known) return this.setState(known.id, state);
    return this.#append({ id: `folder:${folder}`, ...describeFolder(folder), state });
  }

  rename(id: string, name: unknown): ProjectRecord {
    const project = this.get(id);
    const trimmed = trimmedText(name);
    if (!trimmed) throw new Error("A project name is required.");
    return this.#replace({ ...project, name: textStart(trimmed, maximumNameLength) });
  }

  remove(id: string): boolean {
    const remaining = this.#projects.filter((project) => project.id !== id);
    if (remaining.length === this.#projects.length) return false;
    this.save(remaining);
    return true;
  }

  /** Holds the list only once it is written. */
  save(projects: readonly ProjectRecord[]): void {
    makeParentFolders(this.#path);
    replaceFile(this.#path, JSON.stringify({ version: 1, projects }));
    this.#projects = structuredClone([...projects]);
  }

  #findFolder(folder: string): ProjectRecord | undefined {
    const wanted = normalizeProjectPath(folder);
    return this.#projects.find(({ cwd }) => normalizeProjectPath(cwd) === wanted);
  }

  #append(project: ProjectRecord): ProjectRecord {
    this.save([...this.#projects, project]);
    return project;
  }

  #replace(project: ProjectRecord): ProjectRecord {
    this.save(this.#projects.map((known) => (known.id === project.id ? project : known)));
    return project;
  }
}

function describeFolder(cwd: string) {
  return { name: basename(cwd) || cwd, cwd, createdAt: new Date().toISOString() };
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

const readProjects = (path: string) =>
  readJsonState(path, { empty: () => [], accept: acceptProjects });

function acceptProjects(document: unknown): ProjectRecord[] {
  const projects = isRecord(document) && document.version === 1 ? document.projects : undefined;
  if (!Array.isArray(projects) || !projects.every(isProject)) throw new Error("Unknown format.");
  return projects;
}

function isProject(value: unknown): value is ProjectRecord {
  return (
    isRecord(value) &&
    [value.id, value.cwd, value.name].every((text) => typeof text === "string") &&
    [undefined, "archived", "removed"].includes(value.state as string | undefined)
  );
}
