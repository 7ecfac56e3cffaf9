import type { CodeSearchResult } from "@zundra/protocol/records/files";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { mountOfChat } from "../projects/mount-of-chat.ts";
import { readAnswer } from "../read-answer.ts";

const answerSchema = z.object({
  hits: z.array(z.looseObject({ path: z.string(), line: z.number(), text: z.string() })),
  filesSearched: z.optional(z.number()),
  truncated: z.boolean(),
});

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
        const answer = readAnswer(answerSchema, await context.request(path, "POST", tool));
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
