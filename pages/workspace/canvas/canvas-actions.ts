import type { Translate } from "@zundra/localization/strings";
import { canvasFileErrorText } from "../facts/errors/error-feedback.ts";
import type { IconName } from "../facts/icons/icon-drawings.ts";
import { isReadOnlyShare } from "../store/share-runtime.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { downloadDiagramPng } from "../content/diagrams/diagram-export.ts";
import { canRevealPath, revealOrDownloadAction } from "../content/reveal.ts";
import { isLoopbackWebAddress } from "../facts/artifacts/artifact-finds.ts";
import type { ArtifactKind } from "../facts/artifacts/canvas-item.ts";
import { canDownload, downloadCanvasItem } from "./canvas-download.ts";
import type { PanelModel } from "./panel-model.ts";
import type { PanelTools } from "./panel-tools.ts";

/** Something to do with the shown item, as a button or in a menu. */
export interface CanvasAction {
  id: string;
  label: string;
  icon: IconName;
  action: () => void;
}

interface ActionSources {
  store: WorkspaceController;
  t: Translate;
  model: PanelModel;
  tools: Pick<PanelTools, "reload" | "openExternally">;
  /** Where files are, and who may share them. */
  workspace: Pick<WorkspaceSnapshot, "identity" | "projects">;
}

/** What can be done with the shown item, in the order of its worth. */
export function canvasActionList(sources: ActionSources): CanvasAction[] {
  const { store, t, model, tools, workspace } = sources;
  const { item, mode, ownerChat } = model;
  const { kind, content = "", filePath, parentDirectory, title, url } = item;
  const { api, canvas, notices } = store;
  const fail = (error: unknown) => notices.setNotice(canvasFileErrorText(error, t), true);
  const actions: CanvasAction[] = [];
  const add = (id: string, icon: IconName, label: string, action: () => void) =>
    void actions.push({ id, icon, label, action });
  const openFolder = (path: string, above?: string) =>
    void canvas.openCanvasFile(ownerChat, path, {
      literalPath: true,
      ...(above && { parentDirectory: above }),
    });

  if (parentDirectory) {
    add("parent-folder", "folder", t("canvas.backToFolder"), () => openFolder(parentDirectory));
  }
  if (filePath && !item.history && (kind === "directory" || item.error)) {
    const reload = () => openFolder(filePath, parentDirectory);
    add("reload-file", "refresh", t("canvas.refresh"), reload);
  } else if (kind === "html" && mode === "preview") {
    add("reload", "refresh", t("canvas.refresh"), tools.reload);
  }
  if (kind === "mermaid" && content) {
    const download = () => void downloadDiagramPng(content, title).catch(fail);
    add("download-image", "download", t("turn.downloadImage"), download);
  }
  const media = api?.chats?.media;
  const isWhole = canDownload(item, media !== undefined);
  if (isWhole) {
    const isDiagram = kind === "mermaid";
    const label = t(isDiagram ? "canvas.downloadDiagramSource" : "canvas.download");
    const readMedia = media && ((path: string) => media(ownerChat, path));
    const noMedia = () => notices.setNotice(t("media.unavailable"), true);
    const download = () => void downloadCanvasItem(item, readMedia).catch(noMedia);
    add("download", isDiagram ? "code" : "download", label, download);
  }
  const reveal = api?.chats?.reveal;
  const snapshot = { ...store.getSnapshot(), ...workspace };
  if (reveal && filePath && (!isWhole || canRevealPath(snapshot, ownerChat, filePath))) {
    const { icon, label } = revealOrDownloadAction(snapshot, ownerChat, filePath, kind, t);
    add("reveal", icon, label, () => void reveal(ownerChat, filePath).catch(fail));
  }
  const { openExternally } = tools;
  if (openExternally && url && (kind !== "web" || isLoopbackWebAddress(url))) {
    add("open-browser", "arrowUpRight", t("canvas.openBrowser"), () => openExternally(url));
  }
  const shareExternal = api?.app?.shareExternal;
  if (shareExternal && url && kind === "web" && !isLoopbackWebAddress(url)) {
    const share = () => void shareExternal(url, title).catch(fail);
    add("share-source", "arrowUpRight", t("canvas.shareSource"), share);
  }
  const isShareable = !unshared.has(kind) && ownerChat !== "preview" && !isReadOnlyShare(store);
  if (api?.shares?.publish && workspace.identity.user && isShareable) {
    add("share-artifact", "share", t("canvas.shareArtifact"), () =>
      store.ui.setUi({ shareChatId: ownerChat, shareArtifactHint: shareHint(model) }),
    );
  }
  return actions;
}

const unshared: ReadonlySet<ArtifactKind> = new Set([
  "side-question",
  "schedule",
  "directory",
  "web",
]);

/** By what the dialog finds the artifact among those of the chat. */
function shareHint({ item, group }: PanelModel) {
  const { kind, title, subtitle, turnId } = item;
  const filePath = kind === "project" ? group.primary.filePath : item.filePath;
  return {
    kind,
    name: subtitle ?? title,
    ...(filePath && { filePath }),
    ...(turnId && { turnId }),
  };
}

/** Measures of the header in pixels, from which follows how many buttons have room beside the tabs. */
export interface HeaderMeasures {
  /** Without its padding. */
  header: number;
  /** Between the two halves of the header. */
  headerGap: number;
  /** What the tabs can't give up. */
  tabs: number;
  /** All buttons that are no actions. */
  others: number;
  button: number;
  gap: number;
}

export const mostInlineActions = 3;

export function actionCapacity(measures: HeaderMeasures): number {
  const { header, headerGap, tabs, others, button, gap } = measures;
  const room = header - headerGap - tabs - others;
  return Math.max(1, Math.min(mostInlineActions, Math.floor((room + gap) / (button + gap))));
}

/** The actions that are buttons, and those behind "More", which takes the place of one. */
export function sharedOut<Action>(
  actions: readonly Action[],
  capacity: number,
): { inline: readonly Action[]; more: readonly Action[] } {
  const count = actions.length <= capacity ? capacity : capacity - 1;
  return { inline: actions.slice(0, count), more: actions.slice(count) };
}
