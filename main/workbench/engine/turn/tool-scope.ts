import { lstatSync, realpathSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { isWithin } from "../../../files/inside.ts";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import { engineFolders, inspectFilePath } from "../home/private-files.ts";
import { type RecordedOutput, zundraToolOutput } from "../home/recorded-output.ts";
import type { EngineSession } from "../session/engine-session.ts";

const disabledSkills: readonly (readonly [folder: string, reason: string])[] = [
  [
    "generative_ui",
    "Use Zundra's shared `interactive-widgets` skill (or `render_chart` / `render_dashboard`) instead of upstream `generative_ui`; `<agent-embed>` is not supported in Zundra.",
  ],
  [
    "automation",
    "Use the zundra_tools MCP `schedule_task` tool for persistent or recurring scheduled tasks instead of upstream `automation`.",
  ],
];
const otherSkills =
  "Upstream IDE built-in skills are disabled in Zundra; use Zundra's shared skills and zundra_tools instead.";

type ScopedSession = Pick<EngineSession, "home" | "id" | "roots" | "toolOutputs">;

/** Where the agent of a turn may read and write. */
export class ToolScope {
  readonly #session: ScopedSession;
  readonly #permission: RuntimeTurnInput["permission"];

  constructor(session: ScopedSession, permission: RuntimeTurnInput["permission"]) {
    this.#session = session;
    this.#permission = permission;
  }

  /** Whether some of the paths lead out of the chat's folders. */
  isOutside(paths: readonly string[], kind: string | undefined): boolean {
    if (this.#permission === "full") return false;
    return paths.some((path) => {
      const real = unlessItFails(() => inspectFilePath(path));
      if (real === undefined) return true;
      const isReadable =
        kind === "read" && (this.isPrivateSkill(path) || Boolean(this.recordedOutput([path])));
      if (isReadable || this.#session.roots.some((root) => isWithin(root, real))) return false;
      return !this.isOwnFile(path, kind);
    });
  }

  /**
   * Whether it is a file of the conversation's own folder. There the agent puts what it makes for the user, and may read
   * all; what the engine keeps there, in hidden folders, only the engine writes.
   */
  isOwnFile(path: string, kind: string | undefined): boolean {
    const { home, id } = this.#session;
    const own = unlessItFails(() => inspectFilePath(join(home, engineFolders.results, id)));
    const real = unlessItFails(() => inspectFilePath(path));
    if (own === undefined || real === undefined || !isWithin(home, own)) return false;
    const way = relative(own, real).split(sep);
    return isWithin(own, real) && (kind === "read" || !way.some((name) => name.startsWith(".")));
  }

  /**
   * The first of the paths, when all are outputs of tools that the engine has written down for this conversation or its
   * helpers'.
   */
  readonly recordedOutput = (paths: readonly string[]): RecordedOutput | undefined => {
    const { toolOutputs } = this.#session;
    if (!toolOutputs) return undefined;
    const { home, conversationIds } = toolOutputs;
    const found = paths.map((path) => zundraToolOutput(home, conversationIds, path));
    return found.every(Boolean) ? found[0] : undefined;
  };

  /** Whether it is a file of a skill that was copied for the agent. */
  isPrivateSkill(path: string): boolean {
    const real = unlessItFails(() => inspectFilePath(path));
    if (real === undefined || !lstatSync(real, { throwIfNoEntry: false })?.isFile()) return false;
    return [engineFolders.skills, engineFolders.movedSkills].some((name) => {
      const skills = this.#ownFolder(name);
      return skills !== undefined && isWithin(skills, real);
    });
  }

  /** What the agent is to use in place of a skill of the engine's own; nothing for any other file. */
  disabledSkillReason(path: string): string | undefined {
    const skills = this.#ownFolder(engineFolders.builtInSkills);
    const real = unlessItFails(() => inspectFilePath(path));
    if (skills === undefined || real === undefined || !isWithin(skills, real)) return undefined;
    const folders = real.split(sep);
    return disabledSkills.find(([folder]) => folders.includes(folder))?.[1] ?? otherSkills;
  }

  /** A folder of the private home that no link leads out of. */
  #ownFolder(name: string): string | undefined {
    const { home } = this.#session;
    const real = unlessItFails(() => realpathSync(join(home, name)));
    return real !== undefined && isWithin(home, real) ? real : undefined;
  }
}

function unlessItFails<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
