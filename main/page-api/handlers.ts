import type {
  AskedChannel,
  ChannelOf,
  GroupName,
  PageApiHandlers,
} from "@zundra/protocol/page-api/types";
import type { PageCaller } from "./guard.ts";
import type { ChannelToCome } from "./to-come.ts";

/** Answers for these channels of the page API. */
export type Handlers<Channel extends AskedChannel> = Pick<PageApiHandlers<PageCaller>, Channel>;

/** Answers for whole groups of it, such as "chats", but for what is still to come. */
export type HandlersOf<Group extends GroupName> = Handlers<
  Exclude<Extract<AskedChannel, ChannelOf<Group>>, ChannelToCome>
>;

/** A family of answers. */
export type PageOperations = Partial<Handlers<AskedChannel>>;
