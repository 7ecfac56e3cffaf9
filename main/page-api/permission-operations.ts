import type { ZundraLocalSettings } from "../workbench/permissions/local-settings.ts";
import type { Handlers } from "./handlers.ts";

/** What our own engine may always do, must ask for, or never does. */
export const permissionOperations = (
  rules: ZundraLocalSettings,
): Handlers<"local-settings:read" | "local-settings:save"> => ({
  "local-settings:read": () => rules.read(),
  "local-settings:save": (_page, permissions, revision) => rules.save(permissions, revision),
});
