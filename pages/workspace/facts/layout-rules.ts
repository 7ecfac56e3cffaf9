/**
 * Which side of the window a canvas item opens in: the narrow drawer, or the stage beside the chat.
 */
export type CanvasSurface = "drawer" | "stage";

export const MAX_STAGE_WIDTH = 4096;

const drawerKinds = new Set(["side-question", "schedule"]);
const wideKinds = new Set(["web", "project", "html"]);
const documentKinds = new Set(["csv", "xlsx", "pdf", "pptx", "json"]);

type Kind = string | null | undefined;

export const canvasSurfaceFor = (kind: Kind): CanvasSurface =>
  drawerKinds.has(kind ?? "") ? "drawer" : "stage";
export const isWideKind = (kind: Kind): boolean => wideKinds.has(kind ?? "");
export const isDocumentKind = (kind: Kind): boolean => documentKinds.has(kind ?? "");

/** Pixels; the ratio is that of the stage to the whole window. */
const stageClasses = {
  wide: { baseWidth: 860, ratio: 0.62, idealWidth: 1520, tier: "stage" },
  document: { baseWidth: 700, ratio: 0.56, idealWidth: 1280, tier: "stage" },
  other: { baseWidth: 600, ratio: 0.5, idealWidth: 920, tier: "reader" },
} as const;

function stageClass(kind: Kind) {
  if (isWideKind(kind)) return stageClasses.wide;
  return isDocumentKind(kind) ? stageClasses.document : stageClasses.other;
}

export const baseStageWidth = (kind: Kind): number => stageClass(kind).baseWidth;
export const defaultStageRatio = (kind: Kind): number => stageClass(kind).ratio;
export const idealStageWidth = (kind: Kind): number => stageClass(kind).idealWidth;
export const canvasTier = (kind: Kind): "compact" | "stage" | "reader" =>
  canvasSurfaceFor(kind) === "drawer" ? "compact" : stageClass(kind).tier;

const isNumber = (value: unknown): value is number => Number.isFinite(value);

const clamp = (value: number, minimum: number, maximum: number) =>
  Math.max(minimum, Math.min(maximum, value));

export function clampDrawerWidth(value: unknown, fallback = 396): number {
  return isNumber(value) && value >= 200 ? clamp(Math.round(value), 320, 560) : fallback;
}

export function clampStageWidth(value: unknown, fallback = 600): number {
  return isNumber(value) && value >= 240
    ? clamp(Math.round(value), 360, MAX_STAGE_WIDTH)
    : fallback;
}

/** A width that was stored for a surface, or null when it is none to go by. */
export function normalizeStoredSurfaceWidth(surface: CanvasSurface, value: unknown): number | null {
  if (!isNumber(value) || value < 200) return null;
  return surface === "drawer" ? clampDrawerWidth(value) : clampStageWidth(value);
}

export function normalizeStageRatio(value: unknown): number | null {
  if (!isNumber(value) || value < 0.08 || value > 0.94) return null;
  return Math.round(clamp(value, 0.12, 0.9) * 10_000) / 10_000;
}

/** What the chat keeps beside the canvas. */
export function minChatColumnWidth(mainWidth: number): number {
  return mainWidth > 0 && mainWidth < 860 ? Math.min(340, Math.round(mainWidth * 0.45)) : 380;
}

export interface StageLayoutRequest {
  kind: Kind;
  /** Of chat and canvas together. */
  mainWidth: number;
  /** Of all that the window shows. */
  shellWidth?: number | null;
  baseWidthPx: number;
  userStageRatio?: number | null;
  userStageWidth?: number | null;
  /** The shell's width when the user chose the stage's. */
  userStageRefWidth?: number | null;
  userStageCustomTier?: string | null;
  userDrawerWidth?: number | null;
  /** The widest kind among the open tabs: changing between tabs doesn't move the chat. */
  preserveHighWaterKind?: Kind;
}

/** How wide the canvas is to be. */
export function stageLayout(request: StageLayoutRequest): number {
  const { kind, mainWidth, baseWidthPx, userDrawerWidth } = request;
  if (!(mainWidth > 0)) return baseWidthPx;

  const room = Math.round(mainWidth - minChatColumnWidth(mainWidth));
  const share = Math.round(mainWidth * 0.36);
  if (canvasSurfaceFor(kind) === "drawer") {
    const low = Math.min(320, share);
    const high = Math.max(low, Math.min(560, room));
    return Math.round(clamp(userDrawerWidth || baseWidthPx, low, high));
  }

  const low = Math.min(360, share);
  const high = Math.max(low, Math.min(MAX_STAGE_WIDTH, room));
  const automatic = automaticStageWidth(request, low, high);
  const wanted = wantedStageWidth(request);
  const isForReading = isWideKind(sizingKind(request)) && request.userStageCustomTier === "reader";
  if (wanted === undefined || (isForReading && wanted < automatic)) return automatic;
  return Math.round(clamp(wanted, low, high));
}

function sizingKind({ kind, preserveHighWaterKind }: StageLayoutRequest): Kind {
  const isWider = baseStageWidth(preserveHighWaterKind) > baseStageWidth(kind);
  return preserveHighWaterKind && isWider ? preserveHighWaterKind : kind;
}

function automaticStageWidth(request: StageLayoutRequest, low: number, high: number): number {
  const { mainWidth, shellWidth } = request;
  const kind = sizingKind(request);
  const isWide = isWideKind(kind);

  const sidebarShows = shellWidth && shellWidth >= (isWide ? 1600 : 1080);
  const reference =
    shellWidth && shellWidth > 0 ? shellWidth - (sidebarShows ? 280 : 0) : mainWidth;
  const share = Math.round(reference * defaultStageRatio(kind));
  const target = isWide && reference >= 1448 ? Math.max(share, 1024) : share;

  const chatWidth =
    mainWidth >= 960
      ? Math.min(isWide ? 424 : 480, Math.round(mainWidth * 0.44))
      : minChatColumnWidth(mainWidth);
  const room = Math.min(high, idealStageWidth(kind), Math.round(mainWidth - chatWidth));
  return Math.round(Math.max(low, Math.min(Math.max(low, room), target)));
}

/** The width that the user chose, or the same share of the window once that has another size. */
function wantedStageWidth(request: StageLayoutRequest): number | undefined {
  const { mainWidth, shellWidth, userStageWidth, userStageRefWidth, userStageRatio } = request;
  const isSameWindow =
    shellWidth != null &&
    isNumber(userStageRefWidth) &&
    Math.abs(shellWidth - userStageRefWidth) <= 32;
  if (isNumber(userStageWidth) && isSameWindow) return userStageWidth;
  if (isNumber(userStageRatio)) return Math.round(mainWidth * userStageRatio);
  return isNumber(userStageWidth) ? userStageWidth : undefined;
}

const clientKind = () => document.documentElement.dataset.client;

export function defaultSidebarWidth(): number {
  return clientKind() === "web" && window.innerWidth >= 1440 ? 284 : 280;
}
