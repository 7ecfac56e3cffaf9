import * as z from "zod";
import { settings } from "@zundra/protocol/settings";

const publicFeed = z.string().refine((text) => {
  if (text === "") return true;
  if (!URL.canParse(text)) return false;
  const { protocol, href, origin, pathname } = new URL(text);
  return protocol === "https:" && href === origin + pathname;
}, "Release updates require a public HTTPS feed.");

const windowsFeed = (address: string): boolean =>
  settings.releases.host !== "" &&
  ["x64", "arm64"].some(
    (arch) => address === `https://${settings.releases.host}/desktop/win32-${arch}/`,
  );

const schema = z.object({
  version: z.literal(1),
  feedURL: z.nullable(publicFeed),
  /** The team that must have signed the running program on macOS. */
  teamId: z.nullable(z.string().regex(/^[A-Z\d]{10}$/)),
  windows: z
    .object({
      publisher: z.string().regex(/\S/),
      /** SHA-256 digests of the certificates that may sign, in lower case. */
      certificates: z
        .array(z.string().regex(/^[\da-f]{64}$/))
        .min(1)
        .max(8),
      feedURL: z.string().refine(windowsFeed),
    })
    .optional(),
});

/** Where newer versions of the program come from, and who must have signed them. */
export type ReleaseChannel = z.infer<typeof schema>;
export type WindowsReleaseTrust = NonNullable<ReleaseChannel["windows"]>;

/** Fails for what isn't wholly right: then no other feed is ever chosen. */
export function releaseChannel(value: unknown): ReleaseChannel {
  const parsed = schema.safeParse(value);
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  if (issue?.path[0] === "windows") throw new Error("Invalid Windows release trust");
  const isFeed = issue?.code === "custom";
  throw new Error(isFeed ? issue.message : "Invalid release channel.");
}
