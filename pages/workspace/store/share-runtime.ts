import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import type { WorkspaceApi } from "./workspace-api.ts";

/** A page that was made in a shared chat, as its viewers get it: from an origin that has nothing else. */
export interface SharedPage {
  /** Takes the form that asks for the page. */
  readonly action: string;
  readonly assetId: string;
  /** Says that whoever asks may see it. */
  readonly grant: string;
}

type SharedArtifact = Partial<Pick<CanvasItem, "id" | "turnId" | "filePath">> & { content: string };

/** What a window has that shows a shared chat to somebody else. */
export interface ShareRuntime {
  /** Its viewers can change nothing. */
  readonly readOnly?: boolean;
  /** "a": one artifact alone, which fills the window. */
  readonly shareKind?: string;
  /** Asked whenever the page is drawn: the answer stays the same while it holds. */
  readonly resolveHtmlFrame?: (
    artifact: SharedArtifact,
  ) => SharedPage | { readonly unavailable: unknown } | undefined;
}

interface Host {
  readonly api: Pick<WorkspaceApi, "shareRuntime"> | undefined;
}

export const isReadOnlyShare = ({ api }: Host): boolean => api?.shareRuntime?.readOnly === true;

export const isSharedAlone = ({ api }: Host): boolean => api?.shareRuntime?.shareKind === "a";
