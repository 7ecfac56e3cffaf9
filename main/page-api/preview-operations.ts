import type { SystemServices } from "@zundra/shell/desktop-shell";
import type { ChatPreviews } from "../workbench/projects/previews/chat-previews.ts";
import type { HandlersOf } from "./handlers.ts";

/** Projects that run beside their chats. */
export const previewOperations = (
  previews: ChatPreviews,
  system: Pick<SystemServices, "openAddress" | "openPath">,
): HandlersOf<"projectPreviews"> => ({
  "project-preview:list": (_page, scope, paths) => previews.list(scope, paths ?? []),
  "project-preview:action": (_page, scope, root, action) => previews.action(scope, root, action),
  "project-preview:browser": (_page, scope, root) =>
    system.openAddress(previews.activeUrl(scope, root)),
  async "project-preview:folder"(_page, scope, root) {
    const problem = await system.openPath(previews.path(scope, root));
    if (problem) throw new Error("Could not open the project folder.", { cause: problem });
  },
});
