import type { ReactNode } from "react";
import { sizeText } from "../../../facts/artifacts/attachment-kinds.ts";
import { pathDisplayLabel } from "../../../facts/paths/path-labels.ts";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import type { CardCall } from "../card-call.ts";
import { directoryListingOf, findResultSummary } from "../listings.ts";
import type { DirectoryListing, FindSummary } from "../listings.ts";
import { DetailRow, PathText } from "../parts/detail-row.tsx";
import { FileText } from "../parts/file-text.tsx";
import { toolQuery } from "../tool-target.ts";
import { chatPathLabel } from "./chat-path-label.ts";

/** The beginning of a long list is enough here. */
const mostEntries = 80;

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

interface ListingProps {
  call: CardCall;
  head: ReactNode;
  /** Says that nothing was found. */
  nothing: ReactNode;
  children: readonly ReactNode[];
}

function Listing({ call, head, nothing, children }: ListingProps) {
  const isLong = children.length > 12;
  return (
    <div className="detail-card">
      {head}
      {children.length > 0 ? (
        <ul className={isLong ? "detail-list is-long" : "detail-list"}>{children}</ul>
      ) : (
        (nothing ?? (call.text && <FileText text={call.text} label={call.summary || call.name} />))
      )}
    </div>
  );
}

/** What lies in a folder. */
export function directoryCard(call: CardCall) {
  if (call.kind !== "browse") return undefined;
  const listing = directoryListingOf(call.item, call);
  if (!listing.isKnownList && !call.target) return undefined;
  return <DirectoryCard call={call} listing={listing} />;
}

function DirectoryCard({ call, listing }: { call: CardCall; listing: DirectoryListing }) {
  const { store } = useWorkspace();
  const { t, summary } = call;
  const { entries, isKnownList } = listing;
  const folder = chatPathLabel(store, call.place, call.target).display || ".";
  const head = (
    <DetailRow
      isHead
      icon="folder"
      note={!isSame(summary, folder) && summary}
      figure={isKnownList && t("activity.itemsCount", { count: entries.length })}
    >
      <PathText>{folder}</PathText>
    </DetailRow>
  );
  const isEmpty = isKnownList && entries.length === 0;
  const nothing = isEmpty && (
    <DetailRow icon="folderOpen">{t("activity.emptyDirectory")}</DetailRow>
  );
  return (
    <Listing call={call} head={head} nothing={nothing || undefined}>
      {entries.slice(0, mostEntries).map(({ name, isDirectory, size }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- names may come twice
        <li key={index}>
          <DetailRow
            icon={<FileIcon filePath={name} kind={isDirectory ? "directory" : undefined} />}
            figure={!isDirectory && size !== undefined && sizeText(size)}
          >
            <PathText>{isDirectory ? `${name}/` : name}</PathText>
          </DetailRow>
        </li>
      ))}
    </Listing>
  );
}

/** What a search in files has found. */
export function findCard(call: CardCall) {
  if (call.kind !== "find") return undefined;
  const found = findResultSummary(call.item, call);
  const query = toolQuery(call.args);
  if (!found.isKnownSearch && !query && !call.target) return undefined;
  return <FindCard call={call} found={found} query={query} />;
}

interface FindCardProps {
  call: CardCall;
  found: FindSummary;
  query: string;
}

function FindCard({ call, found, query }: FindCardProps) {
  const { store } = useWorkspace();
  const { t, summary, target, place } = call;
  const { matches, count, isKnownSearch } = found;
  const folder = target && chatPathLabel(store, place, target).display;
  const note = query && !isSame(query, summary) ? summary : "";
  const head = (
    <DetailRow
      isHead
      icon="search"
      note={
        (folder || note) && (
          <>
            {folder && <PathText>{folder}</PathText>} {note}
          </>
        )
      }
      figure={count !== undefined && t("activity.matchesCount", { count })}
    >
      {query ? <PathText>{query}</PathText> : summary}
    </DetailRow>
  );
  const nothing = isKnownSearch && count === 0 && (
    <DetailRow icon="info">{t("activity.noMatches")}</DetailRow>
  );
  return (
    <Listing call={call} head={head} nothing={nothing || undefined}>
      {matches.slice(0, mostEntries).map((match, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- lines may come twice
        <li key={index}>
          <DetailRow
            icon={
              <FileIcon filePath={match} kind={match.endsWith("/") ? "directory" : undefined} />
            }
          >
            <PathText>{pathDisplayLabel(match, place.cwd).display}</PathText>
          </DetailRow>
        </li>
      ))}
    </Listing>
  );
}
