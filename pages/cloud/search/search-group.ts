import { makeDocument, type SearchDocument } from "@zundra/protocol/chat-search/search-documents";
import { SearchRanking } from "@zundra/protocol/chat-search/search-ranking";
import { compareTexts } from "@zundra/protocol/compare-texts";
import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import { isDevicePath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { SearchOptions, SearchReply } from "@zundra/protocol/records/search";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { CachedSummary } from "../cache/cached-summary.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { chatDocuments, type FoundChat } from "./chat-documents.ts";

const longestQuery = 512;
/** Without a query, files are taken from so many of the newest chats. */
const browsedChats = 24;
const excerpt = { lead: 52, length: 190 };
/** For so long the page may stand still, in milliseconds. */
const longestStep = 8;

const untitled = "New chat";
const isAssistantsRun = (chatId: string) => /^botrun_[0-9a-f]{32}$/.test(chatId);
const isAssistantsChat = (chatId: string) => /^botchat_[0-9a-f]{32}$/.test(chatId);

interface ListedChat {
  summary: CachedSummary;
  found: FoundChat;
  project: ProjectRecord | undefined;
}

interface Search {
  ranking: SearchRanking;
  options: SearchOptions;
  /** Nothing is looked for: the newest is shown. */
  isBrowsing: boolean;
}

/** Finds what this computer has of the account's chats and projects. The service isn't asked. */
export function searchGroup({
  account,
  configuration,
  onAccount,
}: FacadeContext): Pick<WorkspaceApi, "search"> {
  const contents = new ChatContents();
  let newest: symbol | undefined;
  onAccount((from) => from.onEnd(() => contents.forget()));

  const query = async (text: string, given?: SearchOptions | null): Promise<SearchReply> => {
    const asked = Symbol("search");
    newest = asked;
    const from = account();
    const options = given ?? {};
    const { includeArchived = false, kind, offset = 0, limit = 60 } = options;
    const page = { offset: Math.max(0, offset), limit: Math.min(Math.max(limit, 1), 200) };
    const ranking = new SearchRanking(text.slice(0, longestQuery), kind, page, excerpt);
    const search = { ranking, options, isBrowsing: ranking.terms.length === 0 };

    const [summaries, projects] = await Promise.all([
      from.client.documents.summaries(),
      configuration.read().then(
        (now) => now.projects,
        () => [],
      ),
    ]);
    const chats = summaries
      .filter(({ id }) => !isAssistantsRun(id) && !(search.isBrowsing && isAssistantsChat(id)))
      .map((summary) => listedChat(summary, projects))
      .filter(({ found }) => includeArchived || !found.archived)
      .toSorted((a, b) => compareTexts(b.summary.updatedAt, a.summary.updatedAt));
    rankNames(search, chats, projects);
    await rankContents(search, contents.read(from, await readable(search, chats, from)), () => {
      if (newest !== asked) throw new DOMException("Another search has begun.", "AbortError");
    });
    from.ensureCurrent();
    return ranking.reply();
  };
  return { search: { query } };
}

/** What can be found in chats, as long as they stay as they are. */
class ChatContents {
  readonly #known = new Map<string, { of: string; documents: SearchDocument[] }>();

  forget(): void {
    this.#known.clear();
  }

  async *read({ client }: CloudAccount, chats: readonly ListedChat[]) {
    for (const { summary, found } of chats) {
      const live = client.documents.live(summary.id);
      const of = JSON.stringify([summary.updatedAt, live?.seq, found]);
      const before = this.#known.get(summary.id);
      if (before?.of === of) {
        yield before.documents;
        continue;
      }
      const document = live ?? (await (await client.cache).document(summary.id));
      const documents = document ? chatDocuments(document, found) : [];
      this.#known.set(summary.id, { of, documents });
      yield documents;
    }
  }
}

const isOfAgent = ({ agent: asked = "all" }: SearchOptions, agent = "zundra") =>
  asked === "all" || canonicalAgentId(agent) === canonicalAgentId(asked);

function rankNames(
  { ranking, options, isBrowsing }: Search,
  chats: readonly ListedChat[],
  projects: readonly ProjectRecord[],
): void {
  for (const chat of chats) {
    // Whoever looks for an assistant finds it among the assistants.
    if (isAssistantsChat(chat.summary.id)) continue;
    const isUnused = chat.summary.turnCount === 0 && chat.found.chatTitle === untitled;
    const isWanted = isOfAgent(options, chat.found.agent) && !(isBrowsing && isUnused);
    if (isWanted) ranking.add(describeChat(chat));
  }
  if (options.agent && options.agent !== "all") return;
  for (const project of projects) {
    const isHidden = project.state === "archived" && !options.includeArchived;
    if (project.state !== "removed" && !isHidden) ranking.add(describeProject(project));
  }
}

/** Those that are here whole; of the newest alone, where only files are wanted. */
async function readable(
  { options: { kind }, isBrowsing }: Search,
  chats: readonly ListedChat[],
  { client }: CloudAccount,
): Promise<ListedChat[]> {
  const held = new Set(await (await client.cache).heldChats());
  const whole = chats.filter(({ summary: { id } }) => held.has(id) || client.documents.live(id));
  if (!isBrowsing) return whole;
  return kind === undefined || kind === "attachment" ? whole.slice(0, browsedChats) : [];
}

async function rankContents(
  { ranking, options, isBrowsing }: Search,
  contents: AsyncIterable<SearchDocument[]>,
  checkNewest: () => void,
): Promise<void> {
  let pausedAt = performance.now();
  for await (const documents of contents) {
    for (const document of documents) {
      if (performance.now() - pausedAt > longestStep) {
        await new Promise((resolve) => setTimeout(resolve));
        checkNewest();
        pausedAt = performance.now();
      }
      const isWanted = !isBrowsing || document.result.kind === "attachment";
      if (isWanted && isOfAgent(options, document.result.agent)) ranking.add(document);
    }
  }
}

function listedChat(summary: CachedSummary, projects: readonly ProjectRecord[]): ListedChat {
  const { id, title, cwd = "", scope, agent, archived, projectId } = summary;
  const project =
    projects.find((each) => each.id === projectId) ??
    projects.find((each) => cwd !== "" && each.cwd === cwd);
  const found = {
    chatId: id,
    chatTitle: title || untitled,
    ...(project && { projectId: project.id }),
    cwd,
    scope,
    agent: agent as "zundra",
    archived: archived || project?.state === "archived",
  };
  return { summary, found, project };
}

function describeChat({ summary, found, project }: ListedChat): SearchDocument {
  const { id, updatedAt } = summary;
  const { chatTitle: title = untitled, cwd = "", scope } = found;
  const folder = scope !== "scratch" && isDevicePath(cwd) ? cwd : "";
  const snippet = project?.name ?? folder;
  const result = { ...found, id: `chat:${id}`, kind: "chat", title, snippet, updatedAt } as const;
  return makeDocument(result, `${title}\n${snippet}`, title);
}

function describeProject(project: ProjectRecord): SearchDocument {
  const { id, name, cwd, state, createdAt, remoteUrl } = project;
  const snippet = remoteUrl ?? (isDevicePath(cwd) ? cwd : "");
  const result = {
    id: `project:${id}`,
    kind: "project",
    title: name,
    snippet,
    projectId: id,
    cwd,
    archived: state === "archived",
    updatedAt: createdAt,
    scope: "folder",
  } as const;
  return makeDocument(result, `${name}\n${snippet}`, name);
}
