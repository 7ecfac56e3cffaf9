import { ZundraLocalSettings } from "../permissions/local-settings.ts";
import type { Family } from "./family.ts";

export const permissionFamily: Family<"permissionRules"> = {
  make: {
    permissionRules: ({ options }) => new ZundraLocalSettings(options.root),
  },
};
