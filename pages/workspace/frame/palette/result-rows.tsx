import { keyNames } from "@zundra/localization/key-names";
import type { Translate } from "@zundra/localization/strings";
import { agentNameFor } from "@zundra/protocol/agents";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { isAbsolutePath, pathBaseName, projectHasPath } from "@zundra/protocol/paths";
import type { SearchResult } from "@zundra/protocol/records/search";
import { projectPrimaryDevice } from "../../facts/devices/project-device.ts";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { projectKindIcon } from "../../facts/icons/project-kind-icon.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import { isOfflineProject } from "../../store/projects/offline-project.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import type { PaletteEntry } from "./palette-entries.ts";
import { splitByQuery } from "./search-terms.ts";

export function SearchHighlight({ text, query }: { text: string; query: string }) {
  return splitByQuery(text, query).map((piece, index) =>
    // oxlint-disable-next-line react/no-array-index-key -- pieces have no other name, and no state
    index % 2 === 1 ? <mark key={index}>{piece}</mark> : piece,
  );
}

/** The folder around a folder. */
const parentName = (path: string | undefined): string => {
  const parent = (path ?? "")
    .replaceAll("\\", "/")
    .replace(/\/+$/, "")
    .replace(/\/?[^/]*$/, "");
  return pathBaseName(parent);
};

type Places = Pick<WorkspaceSnapshot, "projects" | "devices">;

function projectPlace(
  { projectId, cwd = "" }: SearchResult,
  { projects, devices }: Places,
  t: Translate,
): string {
  const project = projects.find(({ id }) => id === projectId);
  if (project?.storageMode === "cloud" || cwd.startsWith("cloud://")) {
    return t("shell.projectTypeCloud");
  }
  const address = project?.remoteUrl ?? (cwd.startsWith("git://") ? cwd : undefined);
  if (address)
    return address
      .replace(/\.git$/, "")
      .split("/")
      .slice(-2)
      .join("/");
  if (!isOfflineProject(project)) return parentName(cwd);
  const device = projectPrimaryDevice(project as never, devices)?.name;
  return [device, t("general.deviceOffline")].filter(Boolean).join(" · ");
}

/** Where a result belongs. */
export function searchResultMeta(result: SearchResult, places: Places, t: Translate): string {
  const { kind, cwd, scope, agent, role, projectId, chatTitle } = result;
  if (kind === "project") return projectPlace(result, places, t);
  const project = places.projects.find((known) =>
    projectId ? known.id === projectId : projectHasPath(known, cwd),
  );
  const folder = scope !== "scratch" && isAbsolutePath(cwd) ? pathBaseName(cwd) : "";
  const place = project?.name ?? folder;
  if (kind === "attachment") return chatTitle || place;
  const speaker = kind === "message" ? t(role === "user" ? "search.user" : "search.assistant") : "";
  const away = isOfflineProject(project) ? t("general.deviceOffline") : "";
  const others = isZundraAgent(agent ?? "zundra") ? "" : agentNameFor(agent);
  return [speaker, place || others, place && away].filter(Boolean).join(" · ");
}

export type PaletteRow =
  | { section: PaletteEntry["section"]; entry: PaletteEntry }
  | { section: "chats" | "attachment" | "project"; result: SearchResult };

export const rowKey = (row: PaletteRow): string => ("entry" in row ? row.entry.id : row.result.id);

/** Keys are shown as they stand on the user's keyboard. */
function keyCap(shortcut: string, language: string): string {
  if (document.documentElement.dataset.platform === "mac") return shortcut;
  const { control, shift } = keyNames(language);
  return shortcut.replace("⇧⌘", `${control}+${shift}+`).replace("⌘", `${control}+`);
}

function EntryContent({ entry, query }: { entry: PaletteEntry; query: string }) {
  const { locale } = useTranslation();
  const { icon, face, title, meta, shortcut } = entry;
  return (
    <>
      {face ?? <Icon name={icon} />}
      <span className="search-row-title">
        <SearchHighlight text={title} query={query} />
      </span>
      {meta && <span className="search-row-meta">{meta}</span>}
      {shortcut && <kbd className="search-row-meta">{keyCap(shortcut, locale)}</kbd>}
    </>
  );
}

function ResultIcon({ kind, title, cwd }: SearchResult) {
  if (kind === "attachment") return <FileIcon filePath={title} />;
  return <Icon name={kind === "project" ? projectKindIcon({ cwd }) : "message"} />;
}

function ResultContent({ result, query }: { result: SearchResult; query: string }) {
  const { t } = useTranslation();
  const { projects, devices } = useWorkspace().snapshot;
  const { kind, title, snippet, archived } = result;
  return (
    <>
      <ResultIcon {...result} />
      <span className="search-row-title" dir="auto">
        <SearchHighlight text={withVisibleMarks(title) || t("chat.untitled")} query={query} />
      </span>
      <span className="search-row-meta">
        {archived && <span className="badge">{t("search.isArchived")}</span>}
        {searchResultMeta(result, { projects, devices }, t)}
      </span>
      {kind === "message" && snippet && (
        <span className="search-row-snippet" dir="auto">
          <SearchHighlight text={snippet} query={query} />
        </span>
      )}
    </>
  );
}

interface SearchResultRowProps {
  row: PaletteRow;
  index: number;
  query: string;
  isActive: boolean;
  onPoint: () => void;
  onChoose: () => void;
}

export function SearchResultRow(props: SearchResultRowProps) {
  const { row, index, query, isActive, onPoint, onChoose } = props;
  return (
    <button
      type="button"
      id={`search-result-${index}`}
      className="search-row"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it shows more than a text
      role="option"
      aria-selected={isActive}
      tabIndex={-1}
      onMouseMove={() => !isActive && onPoint()}
      onClick={onChoose}
    >
      {"entry" in row ? (
        <EntryContent entry={row.entry} query={query} />
      ) : (
        <ResultContent result={row.result} query={query} />
      )}
    </button>
  );
}
