import * as z from "zod/mini";
import { preferencesSchema } from "../../records/preferences.ts";
import { record } from "../../records/record.ts";
import { vignetteSchema } from "../../records/vignette.ts";
import { flag, id, nothing, orElse, path } from "../arguments.ts";
import { blocking, call, event, post, signal } from "../members.ts";

const windowState = record({
  /** The window is visible and has the focus. */
  active: z.boolean(),
});

const tier = orElse(z.enum(["compact", "stage", "reader"]), "reader");
const width = orElse(z.optional(z.number()), undefined);
const layout = { tier, panelWidth: width, sidebarWidth: width };

/** How wide the canvas and the sidebar want to be. */
const target = { target: z.nullish(z.union([z.string(), z.looseObject(layout)])) };

const invalidCard = "Invalid contact card.";

/** This window, and the program around it. */
export const app = {
  /** The page is drawn and can be shown. */
  ready: post("app:ready", []),
  windowState: call("app:window-state", [], windowState, { open: true }),
  onWindowState: event("app:window-state", windowState),
  /** A player or map inside a page wants to open a link. */
  onEmbedOpenLink: event("app:embed-open-link", record({ frameName: z.string(), url: z.string() })),
  onEmbedFailure: event(
    "app:embed-failed",
    record({ url: z.string(), errorCode: z.union([z.number(), z.string()]) }),
  ),
  /** Opens a web address in the user's browser. */
  openExternal: call("app:external", [{ address: path }], nothing),
  /** Opens the card in the system's address book. */
  saveContactCard: call(
    "app:save-contact-card",
    [
      { name: z.string(invalidCard) },
      {
        card: z
          .string(invalidCard)
          .check(z.startsWith("BEGIN:VCARD", invalidCard), z.maxLength(524_288, invalidCard)),
      },
    ],
    nothing,
  ),
  /** Somebody opened a `zundra:` address. */
  onDeepLink: event(
    "app:deep-link",
    z.discriminatedUnion("kind", [
      record({ kind: z.literal("settings"), tab: z.string(), section: z.optional(z.string()) }),
      record({
        kind: z.literal("chat"),
        chatId: z.string(),
        requestId: z.optional(z.string()),
      }),
    ]),
  ),
  /** Widens the window for the canvas, or takes the width back; true when it changed. */
  setCanvasOpen: call("window:canvas", [{ open: flag }, target], z.boolean()),
  /** The same at once, so that the page can hold its conversation still meanwhile. */
  setCanvasOpenSync: blocking(
    "window:canvas-sync",
    [{ open: flag }, target],
    record({ resized: z.boolean(), targetWidth: z.number(), deltaWidth: z.number() }),
  ),
  resetWindowLayout: call(
    "window:reset-layout",
    [{ options: z.nullish(z.looseObject({ ...layout, canvasOpen: flag })) }],
    z.boolean(),
  ),
  /** Escape was pressed in a preview; gives its tab, if it has one. */
  onPreviewEscape: event("app:preview-escape", z.optional(z.string())),
  onSettings: signal("app:settings"),
  onNewChat: signal("app:new-chat"),
  onResetLayout: signal("app:reset-layout"),
  onClipboardPaste: signal("app:clipboard-paste"),
  onPreferences: event(
    "app:preferences",
    record({ preferences: preferencesSchema, models: z.array(record({ id: z.string() })) }),
  ),
};

export const dailyVignette = {
  /** Of today when no date ("YYYY-MM-DD") is given. */
  get: call("daily-vignette:get", [{ date: z.nullish(id) }], z.nullable(vignetteSchema)),
};
