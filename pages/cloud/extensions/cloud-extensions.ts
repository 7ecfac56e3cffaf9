import { orElse } from "@zundra/protocol/page-api/arguments";
import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import * as z from "zod/mini";
import { readAnswer } from "../read-answer.ts";

const flag = z._default(z.boolean(), true);

const cloudExtensionsSchema = z.object({
  managedMcp: z.array(
    z.object({
      name: z.string(),
      url: z.optional(z.string()),
      enabled: flag,
      headerKeys: z._default(z.array(z.string()), []),
      oauthConnected: z._default(z.boolean(), false),
    }),
  ),
  /** Of all devices; "cloud-extension:<device>/<id>". */
  sharedSkills: orElse(
    z.array(
      z.object({
        path: z.string(),
        name: z.string(),
        description: z._default(z.string(), ""),
        enabled: flag,
      }),
    ),
    [],
  ),
});

/** What an account has in its cloud workspace, whichever device brought it. */
export type CloudExtensions = z.infer<typeof cloudExtensionsSchema>;

export const readCloudExtensions = (answer: unknown): CloudExtensions =>
  readAnswer(cloudExtensionsSchema, answer);

/** This device's list with what the account has from others. `source` is this device. */
export function withCloud(
  here: ExtensionsSnapshot,
  cloud: CloudExtensions,
  source: string | undefined,
): ExtensionsSnapshot {
  const names = new Set(here.managedMcp.map(({ name }) => name));
  const servers = cloud.managedMcp
    .filter(({ name }) => !names.has(name))
    .map((server) => ({ ...server, envKeys: [] }));
  const skills = cloud.sharedSkills
    .filter(({ path }) => !source || !path.startsWith(`cloud-extension:${source}/`))
    .map((skill) => ({ ...skill, id: skill.path }));
  return {
    ...here,
    managedMcp: [...here.managedMcp, ...servers],
    sharedSkills: [...here.sharedSkills, ...skills],
    importedSkills: [...here.importedSkills, ...skills],
  };
}
