import type { CodeSearchResult } from "@zundra/protocol/records/files";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { mountOfChat } from "../projects/mount-of-chat.ts";

interface ServiceAnswer {
  hits: { path: string; line: number; text: string }[];
  filesSearched?: number;
  truncated: boolean;
}

/** Finds text in a chat's folder: here if it lies here, or else where it lies. */
export function codeSearchGroup(context: FacadeContext): Pick<WorkspaceApi, "codeSearch"> {
  const searchHere = context.host.codeSearch?.query;

  return {
    codeSearch: {
      async query(chatId, query, regex = false): Promise<CodeSearchResult> {
        if (searchHere && (await mountOfChat(context, chatId))) {
          return searchHere(chatId, query, regex);
        }
        const path = `/v1/sessions/${encodeURIComponent(chatId)}/project-tool`;
        const tool = { name: "search_project", arguments: { query, regex } };
        const answer = (await context.request(path, "POST", tool)) as ServiceAnswer;
        const {
          hits,
          truncated,
          filesSearched = new Set(hits.map(({ path }) => path)).size,
        } = answer;
        return {
          matches: hits.map((hit) => ({ ...hit, relativePath: hit.path })),
          filesSearched,
          partial: truncated,
        };
      },
    },
  };
}
