import type { Translate } from "@zundra/localization/strings";
import type { Choice, MenuItem, MenuRow, SegmentedRow } from "../../kit/menus/menu-items.ts";
import { sourceAddress, sourceHostLabel } from "../../facts/links/source-labels.ts";
import { cachedSourceTitle } from "../../facts/links/source-titles.ts";
import { pathInList, resolveChatPath } from "../../facts/paths/workspace-paths.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { parseUnifiedDiff } from "../../facts/changes/unified-diff.ts";
import type { ArtifactGroup } from "../../facts/artifacts/artifact-groups.ts";
import { artifactItemIcon } from "../../facts/artifacts/artifact-kinds.ts";
import type { ArtifactKind, CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { artifactName, fileName, placeTooltip } from "./item-names.ts";
import { isSameArtifact, type PanelModel } from "../panel-model.ts";

interface MenuSources {
  store: Pick<WorkspaceController, "getSnapshot" | "ui" | "canvas" | "api">;
  t: Translate;
  model: PanelModel;
}

/** How many lines were changed, as "+12 -3". */
function changeBadge({ diff = "", filePath = "" }: CanvasItem): string | undefined {
  const { added, removed } = parseUnifiedDiff(diff, filePath);
  return [added > 0 && `+${added}`, removed > 0 && `-${removed}`].filter(Boolean).join(" ");
}

type Seen = Pick<WorkspaceSnapshot, "artifactUnseen">;

/** Whether the file was changed since the user has looked at it. */
export const isUnseen = ({ filePath }: CanvasItem, { artifactUnseen }: Seen, cwd?: string) =>
  Boolean(filePath && artifactUnseen[resolveChatPath(filePath, cwd)]);

/** All that the chat has made, or all that it has changed. */
export function canvasSwitcherMenu({ store, t, model }: MenuSources): MenuRow[] {
  const snapshot = store.getSnapshot();
  const { item, mode, listed, changedFiles } = model;
  const hasChanges = changedFiles.length > 0 && item.kind !== "side-question" && !model.isWebsite;
  const isAtChanges = item.kind === "code" || item.kind === "diff" || mode === "diff";
  const usualTab = isAtChanges ? "changes" : "artifacts";
  const tab = !hasChanges
    ? "artifacts"
    : listed.length > 0
      ? (snapshot.canvasSwitcherTab ?? usualTab)
      : "changes";
  const scopes = hasChanges ? changeScopes(model, snapshot) : undefined;
  const shown = scopes?.shown ?? changedFiles;
  const summary = summaryOf(shown);
  const { setUi } = store.ui;
  const subfilter: SegmentedRow["subfilter"] = scopes?.latest && {
    label: t("canvas.tab.changes"),
    value: scopes.scope,
    options: scopeChoices(t, changedFiles.length, scopes.latest.length),
    onChange: (scope) => setUi({ canvasChangesScope: scope === "latest" ? "latest" : "all" }),
  };
  const changes = {
    value: "changes",
    label: t("canvas.tab.changes"),
    count: changedFiles.length,
  };
  const head: SegmentedRow = {
    label: t("canvas.title"),
    value: tab,
    options:
      listed.length > 0
        ? [{ value: "artifacts", label: t("canvas.tab.artifacts"), count: listed.length }, changes]
        : [changes],
    ...(tab === "changes" && { summary, subfilter }),
    onChange: (value) =>
      setUi({ canvasSwitcherTab: value === "changes" ? "changes" : "artifacts" }),
  };
  const isTelling = listed.length > 0 || subfilter || summary.added + summary.removed > 0;
  const rows = tab === "changes" ? changeRows(shown, { store, t, model }) : undefined;
  return [
    ...(hasChanges && isTelling ? [{ segmented: head }] : []),
    ...(rows ?? artifactRows({ store, t, model })),
  ];
}

const scopeChoices = (t: Translate, all: number, latest: number): Choice[] => [
  { value: "all", label: `${t("canvas.changes.all")} (${all})` },
  { value: "latest", label: `${t("canvas.changes.latest")} (${latest})` },
];

function summaryOf(files: readonly CanvasItem[]): { added: number; removed: number } {
  const diffs = files.map(({ diff = "", filePath = "" }) => parseUnifiedDiff(diff, filePath));
  return {
    added: diffs.reduce((sum, { added }) => sum + added, 0),
    removed: diffs.reduce((sum, { removed }) => sum + removed, 0),
  };
}

/** The changes of the last turn can be looked at alone where there are others. */
function changeScopes({ changedFiles }: PanelModel, snapshot: WorkspaceSnapshot) {
  const changing = new Set(changedFiles.map(({ turnId }) => turnId).filter(Boolean));
  if (changing.size < 2) return undefined;
  const known = (snapshot.chat?.turns ?? []).map(({ id }) => id).filter((id) => changing.has(id));
  const last = [...changing].findLast((id) => !known.includes(id ?? "")) ?? known.at(-1);
  const latest = changedFiles.filter(({ turnId }) => turnId === last);
  const scope = snapshot.canvasChangesScope;
  return { scope, latest, shown: scope === "latest" ? latest : changedFiles };
}

/** What all rows of files have in common. */
function fileRow(item: CanvasItem, { store, t, model }: MenuSources): MenuItem {
  const snapshot = store.getSnapshot();
  return {
    id: item.id,
    icon: artifactItemIcon(item),
    badge: changeBadge(item),
    unseenLabel: isUnseen(item, snapshot, model.cwd) ? t("artifact.updatedUnseen") : undefined,
    checked: isSameArtifact(item, model.item),
    action: () => store.canvas.openCanvasEntry(item),
  };
}

function changeRows(files: readonly CanvasItem[], sources: MenuSources): MenuRow[] {
  const { store, t, model } = sources;
  const named = files.map((item) => ({ item, ...fileName(item, model.cwd) }));
  const folders = [...new Set(named.map(({ folder }) => folder))];
  const hasFolders = folders.some(Boolean);
  return folders.flatMap((folder) => [
    ...(hasFolders ? [{ heading: folder ? `${folder}/` : t("canvas.changes.root") }] : []),
    ...named
      .filter((file) => file.folder === folder)
      .map(({ item, name, path }): MenuItem => ({
        ...fileRow(item, sources),
        label: name,
        middleTruncate: true,
        title: path && path !== name ? path : placeTooltip(item),
        filePath: item.filePath,
        indent: hasFolders,
        action: () => store.canvas.openCanvasEntry(item, item.diff ? "diff" : "code"),
      })),
  ]);
}

const sections = ["sideChats", "schedules", "previews", "documents", "media"] as const;
type Section = (typeof sections)[number];

const sectionOfKind: Readonly<Partial<Record<ArtifactKind, Section>>> = {
  "side-question": "sideChats",
  schedule: "schedules",
  project: "previews",
  html: "previews",
  svg: "previews",
  mermaid: "previews",
  web: "previews",
  image: "media",
  audio: "media",
  video: "media",
};

const sectionOf = ({ kind, isSlideDeck }: CanvasItem): Section =>
  (!isSlideDeck && sectionOfKind[kind]) || "documents";

function artifactRows(sources: MenuSources): MenuRow[] {
  const { t, model } = sources;
  const named = model.listed.map((group) => ({ group, label: artifactName(group) }));
  const labels = named.map(({ label }) => label);
  const isShared = (label: string) => labels.indexOf(label) !== labels.lastIndexOf(label);
  const filled = sections
    .map((section) => ({
      heading: t(`canvas.group.${section}`),
      members: named.filter(({ group }) => sectionOf(group.primary) === section),
    }))
    .filter(({ members }) => members.length > 0);
  return filled.flatMap(({ heading, members }, index) => [
    ...(index > 0 ? [{ separator: true } as const] : []),
    { heading },
    ...members.map(({ group, label }) => artifactRow(group, label, isShared(label), sources)),
  ]);
}

const withoutFile: ReadonlySet<ArtifactKind> = new Set([
  "web",
  "project",
  "side-question",
  "schedule",
]);

function artifactRow(
  group: ArtifactGroup,
  label: string,
  isShared: boolean,
  sources: MenuSources,
): MenuItem {
  const { model } = sources;
  const { primary } = group;
  const { kind, url, projectRoot, filePath } = primary;
  const row: MenuItem = {
    ...fileRow(primary, sources),
    label,
    title: url ?? projectRoot,
    description: descriptionOf(group, isShared, sources),
    ...(!withoutFile.has(kind) && { filePath: filePath ?? label }),
    checked: isSameArtifact(primary, model.group.primary) || isSameArtifact(primary, model.item),
  };
  return kind === "web" && url ? { ...row, ...websiteRow(primary, url, sources) } : row;
}

function websiteRow(item: CanvasItem, url: string, { store, t }: MenuSources): MenuItem {
  const { selected } = store.getSnapshot();
  const chatId = item.chatId ?? selected ?? "";
  const label = cachedSourceTitle(store.api, chatId, url) ?? item.title;
  return {
    label: sourceHostLabel(label, url).title,
    description: sourceAddress(url) || t("source.addressUnavailable"),
    stackedDescription: true,
    webSource: { url, label, chatId },
  };
}

function descriptionOf(
  { primary, files }: ArtifactGroup,
  isShared: boolean,
  { store, t, model }: MenuSources,
): string | undefined {
  const { kind, projectRoot = "", sideQuestionId = "" } = primary;
  const { projectPreviews = [], sideQuestions } = store.getSnapshot();
  if (kind === "project") {
    const own = projectPreviews.find(({ root }) => pathInList([projectRoot], root));
    return t(own?.status === "running" ? "artifact.project.running" : "artifact.project.preview");
  }
  if (kind === "side-question") {
    return sideQuestions[sideQuestionId]?.running ? t("sideQuestion.running") : undefined;
  }
  if (files.length > 1) return t("canvas.filesCount", { count: files.length });
  return (isShared && fileName(primary, model.cwd).folder) || undefined;
}

/** The files of a project: its pages first, then folder by folder. */
export function projectFilesMenu(group: ArtifactGroup, sources: MenuSources): MenuRow[] {
  const { t, model } = sources;
  const { primary, files } = group;
  const root = primary.projectRoot ?? model.cwd;
  const isEntry = ({ filePath = "" }: CanvasItem) =>
    Boolean(filePath) && pathInList(primary.projectEntries ?? [], filePath);
  const isOtherPage = (item: CanvasItem) =>
    item.kind === "html" && Boolean(item.filePath) && !isEntry(item);
  const pages = files.filter(isOtherPage);
  const others = files
    .filter((item) => item !== primary && !isOtherPage(item))
    .map((item) => ({ item, ...fileName(item, root), isEntry: isEntry(item) }))
    .toSorted(
      (a, b) =>
        Number(b.isEntry) - Number(a.isEntry) ||
        Number(a.folder !== "") - Number(b.folder !== "") ||
        a.folder.localeCompare(b.folder) ||
        a.name.localeCompare(b.name),
    );
  return [
    ...(pages.length > 0 ? [{ heading: t("artifact.otherPages") }] : []),
    ...pages.map((item) => projectFileRow(item, sources)),
    ...(pages.length > 0 && others.length > 0 ? [{ separator: true } as const] : []),
    ...(others.length > 0 ? [{ heading: t("artifact.project.files") }] : []),
    ...others.map(({ item, name, folder, path, isEntry: isPage }): MenuItem => ({
      ...projectFileRow(item, sources),
      label: name,
      middleTruncate: true,
      description: folder || undefined,
      title: path === name ? undefined : path,
      ...(item.kind === "html" && isPage && { action: () => openSource(item, sources) }),
    })),
  ];
}

const projectFileRow = (item: CanvasItem, sources: MenuSources): MenuItem => ({
  ...fileRow(item, sources),
  label: artifactName({ primary: item, files: [item] }),
  filePath: item.filePath ?? item.title,
});

/** The page itself is what the project's preview shows. */
function openSource(item: CanvasItem, { store }: MenuSources): void {
  const isAtChanges = store.getSnapshot().canvasViewMode === "diff" && item.diff;
  store.canvas.openCanvasEntry(item, isAtChanges ? "diff" : "code");
}
