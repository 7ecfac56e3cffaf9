import type { FacadeContext } from "../facade-context.ts";

/** Makes a change to the projects, and gives its answer once the page can read them as they are now. */
export type ChangeProjects = <Answer>(change: () => Promise<Answer>) => Promise<Answer>;

export function changedProjects({
  configuration,
}: Pick<FacadeContext, "configuration">): ChangeProjects {
  return async (change) => {
    try {
      return await change();
    } finally {
      // Whoever hears of a failure here would make the change again.
      configuration.invalidate();
      await configuration.read(true).catch(() => configuration.refresh("soon"));
    }
  };
}
