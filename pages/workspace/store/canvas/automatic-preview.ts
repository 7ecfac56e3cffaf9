import { parseAddress } from "@zundra/protocol/addresses";
import type { PreviewView } from "@zundra/protocol/records/previews";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { type ArtifactFind, artifactFinds } from "../../facts/artifacts/artifact-finds.ts";
import { pathOfItem } from "../../facts/artifacts/artifact-paths.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { projectPreviewItem } from "../../facts/artifacts/canvas-items.ts";
import { changedFilesOfChat } from "../../facts/changes/file-changes.ts";
import { classifyHref } from "../../facts/links/link-safety.ts";
import { markdownLinks } from "../../facts/markdown/markdown-links.ts";
import {
  normalizeWorkspacePath,
  pathInList,
  previewProjectByRoot,
  previewProjectForPath,
  resolveChatPath,
} from "../../facts/paths/workspace-paths.ts";
import { hasEnded } from "../records/turn-news.ts";
import type { OpenChat, WorkspaceSnapshot } from "../snapshot.ts";
import { shownItem } from "./canvas-tabs.ts";

/** The turn that the agent has just finished in the open chat. */
export function finishedTurn(
  { chat }: WorkspaceSnapshot,
  before: WorkspaceSnapshot,
): TurnRecord | undefined {
  if (!chat || chat === before.chat || chat.id !== before.chat?.id) return undefined;
  const turn = chat.turns.at(-1);
  const last = before.chat.turns.at(-1);
  const isNews = last?.id === turn?.id && last !== undefined && !hasEnded(last);
  return isNews && turn?.status === "completed" ? turn : undefined;
}

/** What a turn did, as far as there is something to see. */
export interface TurnWork {
  turnId: string;
  /** The files that it changed and left, and those that its answer leads to. */
  changed: readonly CanvasItem[];
  linked: readonly CanvasItem[];
  /** Folders that its answer leads to. */
  folders: readonly string[];
  /** Ports of this computer that its answer names. */
  ports: readonly string[];
  /** Every path that it changed; what it deleted, too. */
  touched: readonly string[];
}

export function workOfTurn(chat: OpenChat, turn: TurnRecord): TurnWork {
  const { id: chatId, cwd, scope } = chat;
  const place = { chatId, turnId: turn.id, cwd, scope };
  const versions = changedFilesOfChat(chat);
  const filesOf = (items: TurnRecord["items"]) =>
    items
      .flatMap((item): readonly ArtifactFind[] => artifactFinds(item, place))
      .map(({ item }) => item)
      .filter((item) => item.filePath && versions.get(pathOfItem(item)) !== null);
  const answer = turn.items.findLast(
    ({ type, phase, text }) => type === "agentMessage" && phase !== "commentary" && text,
  );
  return {
    turnId: turn.id,
    changed: filesOf(turn.items.filter(({ type }) => type === "fileChange")),
    linked: filesOf(answer ? [answer] : []),
    folders: linkedFolders(answer?.text ?? "").map((path) => resolveChatPath(path, cwd)),
    ports: namedPorts(answer?.text ?? ""),
    touched: [...changedFilesOfChat({ ...chat, turns: [turn] }).keys()],
  };
}

function linkedFolders(text: string): string[] {
  if (!text.includes("](")) return [];
  return markdownLinks(text).flatMap(({ href, isImage }) => {
    const target = classifyHref(href);
    const isFolder = target.kind === "file" && !/\.[^./\\]+$/.test(target.value);
    return isFolder && !isImage ? [target.value] : [];
  });
}

/** Agents often write them as code, and so as no link. */
const servedAddress = /\bhttps?:\/\/(?:localhost|127\.0\.0\.1):(\d+)/gi;

const namedPorts = (text: string): string[] => [
  ...new Set([...text.matchAll(servedAddress)].flatMap(([, port]) => port ?? [])),
];

/**
 * The one thing that a turn was about, so that it may open by itself: what its answer leads to, or else the only
 * thing that it made. Nothing when there are several. `root`: the project that the user has looked at.
 */
export function resultOfTurn(
  snapshot: WorkspaceSnapshot,
  chat: OpenChat,
  work: TurnWork,
  root?: string,
): CanvasItem | undefined {
  const { projectPreviews = [] } = snapshot;
  const projects = new ProjectFiles(projectPreviews, chat);
  const shown = shownItem(snapshot);
  const chosen = root ?? (shown?.kind === "project" ? shown.projectRoot : undefined);
  if (chosen) {
    const project = previewProjectByRoot(projectPreviews, chosen);
    return project && resultInProject(project, { projects, shown, chatId: chat.id, work });
  }

  const { changed, linked, ports, folders, turnId } = work;
  const named = ports.map((port) =>
    projectPreviews.find(({ url }) => parseAddress(url)?.port === port),
  );
  // An address can do anything to what listens there, so the user alone follows it.
  if (named.includes(undefined)) return undefined;
  const projectItem = (project: PreviewView): CanvasItem =>
    projectPreviewItem(project, chat.id, turnId);
  const candidateOf = (item: CanvasItem): CanvasItem[] => {
    const project = projects.shownBy(item.filePath ?? "");
    if (project) return [projectItem(project)];
    return isPreviewed(item, chat.scope) ? [item] : [];
  };
  const linkedProjects = [
    ...named,
    ...folders.map((path) => previewProjectByRoot(projectPreviews, path)),
  ].filter((project) => project !== undefined);
  const led = distinct([...linkedProjects.map(projectItem), ...linked.flatMap(candidateOf)]);
  const candidates = led.length > 0 ? led : distinct(changed.flatMap(candidateOf));
  const [found] = candidates;
  if (candidates.length > 1) return undefined;
  if (!found) return undefined;
  // A part of a project that nobody has spoken of.
  return led.length === 0 && projects.surrounds(found) ? undefined : found;
}

interface InProject {
  projects: ProjectFiles;
  shown: CanvasItem | undefined;
  chatId: string;
  work: TurnWork;
}

/** What is looked at stays. */
function resultInProject(project: PreviewView, options: InProject): CanvasItem | undefined {
  const { projects, shown, chatId, work } = options;
  const { root, entryPaths } = project;
  const isChanged = work.touched.some((path) => projects.servedBy(path) === project);
  const isLinked =
    pathInList(work.folders, root) ||
    work.linked.some(({ filePath = "" }) => pathInList(entryPaths, filePath));
  if ((!isChanged && !isLinked) || (shown && shown.kind !== "project")) return undefined;
  const isShown = shown && pathInList([root], shown.projectRoot ?? "");
  return isShown ? undefined : projectPreviewItem(project, chatId, work.turnId);
}

const asset = /\.(?:css|scss|less|[cm]?js|tsx?|jsx|json|glsl|wgsl|vert|frag|wasm|pck|glb|gltf)$/i;

/** To which project a file belongs. */
class ProjectFiles {
  readonly #previews: readonly PreviewView[];
  /** Pages that the chat has made and that are no project's: what lies beside them is theirs. */
  readonly #pages: readonly string[];

  constructor(previews: readonly PreviewView[], chat: OpenChat) {
    this.#previews = previews;
    const entries = previews.flatMap(({ entryPaths }) => entryPaths);
    this.#pages = [...changedFilesOfChat(chat)].flatMap(([path, version]) =>
      version !== null && /\.x?html?$/i.test(path) && !pathInList(entries, path) ? [path] : [],
    );
  }

  servedBy(path: string): PreviewView | undefined {
    return previewProjectForPath(this.#previews, path, false, this.#pages);
  }

  /** Another page of a project is worth a look of its own. */
  shownBy(path: string): PreviewView | undefined {
    return previewProjectForPath(this.#previews, path, !asset.test(path), this.#pages);
  }

  surrounds({ projectRoot, filePath = "" }: CanvasItem): boolean {
    const path = normalizeWorkspacePath(projectRoot ?? filePath);
    return this.#previews.some(({ root }) => path.startsWith(`${normalizeWorkspacePath(root)}/`));
  }
}

const previewed = /\.(?:x?html?|pptx|xlsx|docx|pdf|svg|[ct]sv)$/i;
const document = /\.(?:md|markdown)$/i;

const isPreviewed = ({ filePath = "" }: CanvasItem, scope: OpenChat["scope"]) =>
  previewed.test(filePath) || (scope === "scratch" && document.test(filePath));

const distinct = (items: readonly CanvasItem[]): CanvasItem[] => [
  ...new Map(items.map((item) => [item.projectRoot ?? pathOfItem(item), item])).values(),
];
