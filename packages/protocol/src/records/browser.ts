import * as z from "zod/mini";
import { record, time } from "./record.ts";

/** A tab of the embedded browser. */
export const browserTabStateSchema = record({
  id: z.string(),
  url: z.string(),
  /** An agent drives the tab. */
  automation: z.boolean(),
  title: z.string(),
  loading: z.boolean(),
  hasDocument: z.boolean(),
  canGoBack: z.boolean(),
  canGoForward: z.boolean(),
  favicon: z.optional(z.string()),
  audible: z.boolean(),
  muted: z.boolean(),
  zoomFactor: z.number(),
  hasHorizontalOverflow: z.optional(z.boolean()),
  find: z.optional(
    record({
      active: z.boolean(),
      query: z.string(),
      activeMatchOrdinal: z.number(),
      matches: z.number(),
    }),
  ),
  shield: z.optional(
    record({
      enabled: z.boolean(),
      siteExempt: z.boolean(),
      host: z.nullable(z.string()),
      blockedCount: z.number(),
      youtubeStrict: z.boolean(),
      isYouTube: z.boolean(),
      isLocal: z.boolean(),
    }),
  ),
  error: z.optional(z.string()),
  /** Of a page that an agent made. */
  scriptFailed: z.optional(z.boolean()),
  /** Whose agent works in it. */
  chatId: z.optional(z.string()),
});
export type BrowserTabState = z.infer<typeof browserTabStateSchema>;

/** A page that an agent made, with all that it needs. */
export const madePageSchema = z.object({
  /** That of its file: what the page calls itself could be anybody's. */
  name: z.string(),
  html: z.string(),
  /** The user lets it reach others. */
  hasNetwork: z.boolean(),
});
export type MadePage = z.infer<typeof madePageSchema>;

/** Where a tab's view lies in the window, in page pixels. */
const viewBoundsSchema = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
});
export type ViewBounds = z.infer<typeof viewBoundsSchema>;

/** What lies above a view, such as an open menu with round corners, or a view with round lower ones. */
export const viewCoverSchema = z.extend(viewBoundsSchema, { radius: z.optional(z.number()) });
export type ViewCover = z.infer<typeof viewCoverSchema>;

/** What the user says to a step that an agent has left to them. */
export const handoverDecisionSchema = z.enum(["continue", "cancel"]);
export type HandoverDecision = z.infer<typeof handoverDecisionSchema>;

/** An agent needs the user in the browser. */
export const browserHandoverSchema = record({
  id: z.string(),
  chatId: z.string(),
  turnId: z.string(),
  tabId: z.string(),
  url: z.string(),
  /** Such as "login_required". */
  reason: z.string(),
  summary: z.string(),
  /** Nobody is asked any more. */
  resolved: z.optional(handoverDecisionSchema),
  /** Where the page is, and what that device is called. */
  deviceId: z.optional(z.string()),
  deviceName: z.optional(z.string()),
});
export type BrowserHandover = z.infer<typeof browserHandoverSchema>;

/** Whether the embedded browser is signed in to a site. */
export const browserAccountSchema = record({
  platformId: z.string(),
  status: z.enum(["signed-in", "signed-out", "unknown"]),
  account: z.optional(
    record({
      email: z.optional(z.string()),
      name: z.optional(z.string()),
      username: z.optional(z.string()),
    }),
  ),
  checkedAt: z.optional(time),
  hasSiteData: z.boolean(),
  checking: z.optional(z.boolean()),
});
export type BrowserAccount = z.infer<typeof browserAccountSchema>;
