import * as z from "zod/mini";
import { type SearchOptions, searchReplySchema } from "../../records/search.ts";
import { input, longText } from "../arguments.ts";
import { record } from "../../records/record.ts";
import { call, event } from "../members.ts";

export const search = {
  /** Searches chats, files and projects. A newer search of the same window ends this one. */
  query: call(
    "workspace:search",
    [{ query: longText }, { options: z.nullish(input<SearchOptions>()) }],
    searchReplySchema,
  ),
  /** Of a search that takes long: all that it has found by now, whenever that has become more. */
  onFirstResults: event(
    "workspace:search-results",
    record({ query: z.string(), reply: searchReplySchema }),
  ),
};
