import type {
  AskedChannel,
  ChannelOf,
  GroupName,
  PageApiHandlers,
} from "@zundra/protocol/page-api/types";
import type { PageCaller } from "./guard.ts";

/** Answers for these channels of the page API. */
export type Handlers<Channel extends AskedChannel> = Pick<PageApiHandlers<PageCaller>, Channel>;

/** Answers for whole groups of it, such as "chats". */
export type HandlersOf<Group extends GroupName> = Handlers<Extract<AskedChannel, ChannelOf<Group>>>;

/** A family of answers. */
export type PageOperations = Partial<Handlers<AskedChannel>>;
