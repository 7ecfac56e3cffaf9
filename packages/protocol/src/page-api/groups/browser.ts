import * as z from "zod/mini";
import {
  browserAccountSchema,
  browserHandoverSchema,
  browserTabStateSchema,
  madePageSchema,
  viewCoverSchema,
} from "../../records/browser.ts";
import { record } from "../../records/record.ts";
import { chatId, id, nothing, path } from "../arguments.ts";
import { call, event, post } from "../members.ts";

const tabId = { tabId: id };
const handoverId = { handoverId: id };
const notYours = "Browser handover owner mismatch.";

/** The embedded browser, as this window uses it. */
export const browser = {
  /** Where search references lead. */
  resolveSources: call(
    "browser:resolve-sources",
    [{ addresses: z.array(path) }],
    z.array(record({ originalUrl: z.string(), url: z.string(), resolved: z.boolean() })),
  ),
  /** Titles of pages that the chat names as sources. */
  sourceTitles: call(
    "browser:source-titles",
    [chatId, { addresses: z.array(path) }],
    z.array(record({ url: z.string(), title: z.optional(z.string()) })),
  ),
  open: call("browser:open", [tabId, { address: path }], browserTabStateSchema),
  /** Shows a page that an agent made, in a tab that is placed and closed like any other. */
  openMade: call("browser:open-made", [tabId, { page: madePageSchema }], browserTabStateSchema),
  /** Places or hides the tab's view. What of the page lies above it, such as an open menu, is `covered`. */
  layout: post("browser:layout", [
    tabId,
    { bounds: z.nullish(viewCoverSchema) },
    { visible: z.boolean() },
    { covered: z.optional(z.array(viewCoverSchema)) },
  ]),
  /** "navigate", "back", "find", "zoom-in", "external" and so on. */
  command: call(
    "browser:command",
    [tabId, { action: id }, { argument: z.optional(z.unknown()) }],
    z.unknown(),
  ),
  /** A still picture as a data address; null when there is none. */
  snapshot: call("browser:snapshot", [tabId], z.nullable(z.string())),
  close: call("browser:close", [tabId], nothing, { open: true }),
  onState: event("browser:state", browserTabStateSchema),
  /** A page asks for a new tab. */
  onOpenTab: event(
    "browser:open-tab",
    record({ sourceId: z.string(), url: z.string(), background: z.boolean() }),
  ),
  /** The user follows a link of a page that an agent made. It leads to another file. */
  onFileLink: event("browser:file-link", record({ id: z.string(), href: z.string() })),
  /** The user quotes a page, or the text selected in it. The shown file has no address. */
  onQuote: event(
    "browser:quote",
    record({ id: z.string(), url: z.string(), title: z.string(), text: z.optional(z.string()) }),
  ),
  onShortcut: event(
    "browser:shortcut",
    record({ id: z.string(), action: z.enum(["find", "focus-address", "close-tab", "expand"]) }),
  ),
  /** A page has put a file into the user's downloads. */
  onDownloaded: event("browser:downloaded", record({ name: z.string() })),
  onReveal: event("browser:reveal", record({ id: z.string(), url: z.string() })),
  /** An agent needs the user. */
  onHandover: event("browser:handover", browserHandoverSchema),
  revealHandover: call("browser:handover-reveal", [chatId, handoverId], z.boolean()),
  answerHandover: call(
    "browser:handover-answer",
    [chatId, handoverId, { decision: z.enum(["continue", "cancel"], notYours) }],
    z.boolean(),
  ),
  /** Sites that keep cookies. */
  sites: call("browser:sites", [], z.array(record({ domain: z.string() }))),
  accounts: call("browser:accounts", [], z.array(browserAccountSchema)),
  signOutAccount: call("browser:sign-out-account", [{ platformId: id }], nothing),
  /** Without a domain: all of them. */
  clearSite: call("browser:clear-site", [{ domain: z.nullish(path) }], nothing),
  /** Saves the extension for the user's own browser, or opens the page that has it. */
  saveExtension: call(
    "browser:save-extension",
    [],
    record({
      saved: z.boolean(),
      path: z.optional(z.string()),
      openedExternal: z.optional(z.boolean()),
    }),
  ),
};
