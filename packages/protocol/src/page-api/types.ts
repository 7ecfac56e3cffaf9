import type * as z from "zod/mini";
import type {
  Argument,
  BlockingCall,
  Call,
  Local,
  Member,
  PageEvent,
  Post,
  Signal,
} from "./members.ts";
import type { common, groups } from "./table.ts";

type ArgumentSchema<A extends Argument> = A[keyof A];

/** What pages pass. An argument that may be absent may be left out. */
type PageArguments<Args extends readonly Argument[]> = Args extends readonly [
  infer First extends Argument,
  ...infer Rest extends readonly Argument[],
]
  ? undefined extends z.input<ArgumentSchema<First>>
    ? [value?: z.input<ArgumentSchema<First>>, ...rest: PageArguments<Rest>]
    : [value: z.input<ArgumentSchema<First>>, ...rest: PageArguments<Rest>]
  : [];

/** What handlers get. */
type HandlerArguments<Args extends readonly Argument[]> = {
  [Index in keyof Args]: z.output<ArgumentSchema<Args[Index]>>;
};

type PageMember<M> =
  M extends Call<string, infer Args, infer Result>
    ? (...args: PageArguments<Args>) => Promise<z.output<Result>>
    : M extends BlockingCall<string, infer Args, infer Result>
      ? (...args: PageArguments<Args>) => z.output<Result>
      : M extends Post<string, infer Args>
        ? (...args: PageArguments<Args>) => void
        : M extends PageEvent<string, infer Payload>
          ? (listener: (payload: z.output<Payload>) => void) => () => void
          : M extends Signal
            ? (listener: () => void) => () => void
            : M extends Local<infer Value>
              ? Value
              : never;

type PageGroup<Members> = { readonly [Name in keyof Members]: PageMember<Members[Name]> };

type Groups = { readonly [Name in keyof typeof groups]: PageGroup<(typeof groups)[Name]> };

type Notifications = Groups["notifications"];

/**
 * The object `zundra` of every page of the program. What the main process doesn't answer yet is
 * missing: whoever uses a member looks for it first.
 */
export interface PageApi
  extends PageGroup<typeof common>, Omit<Groups, "workspaceCloud" | "notifications"> {
  /** Only where a cloud service is configured. */
  readonly workspaceCloud?: Groups["workspaceCloud"];
  readonly notifications: Omit<Notifications, "openSettings"> &
    Partial<Pick<Notifications, "openSettings">>;
}

type MemberOf<Members> = Members[keyof Members];
type AnyMember =
  | MemberOf<{ [Name in keyof typeof groups]: MemberOf<(typeof groups)[Name]> }>
  | MemberOf<typeof common>;

type Asked = Extract<AnyMember, Call | BlockingCall | Post>;
export type AskedChannel = Asked["channel"];

export type GroupName = keyof typeof groups;

/** What pages can ask of one group of the table, or of several. */
export type ChannelOf<Group extends GroupName> = Group extends GroupName
  ? Extract<MemberOf<(typeof groups)[Group]>, Call | BlockingCall | Post>["channel"]
  : never;

type Answer<Row extends Member> = Row extends { result: infer Result extends z.core.$ZodType }
  ? z.input<Result> | Promise<z.input<Result>>
  : void;

/**
 * A handler for every channel that pages can ask. `Caller` is whatever tells who called. A family
 * of handlers is a `Pick` of it; together they must make the whole.
 */
export type PageApiHandlers<Caller> = {
  [Row in Asked as Row["channel"]]: (
    caller: Caller,
    ...args: HandlerArguments<Row["args"]>
  ) => Answer<Row>;
};

type Told = Extract<AnyMember, PageEvent | Signal>;
export type EventChannel = Told["channel"];

/** What goes with an event: its payload, or nothing. */
export type EventArguments<Channel extends EventChannel> =
  Extract<Told, { channel: Channel }> extends PageEvent<string, infer Payload>
    ? [payload: z.input<Payload>]
    : [];
