import type * as z from "zod/mini";

/** One argument: its name, and what it may be. */
export type Argument = Readonly<Record<string, z.core.$ZodType>>;

/**
 * Who may call. Without any of it: pages of a signed-in account, while the program isn't quitting.
 */
export interface CallRules {
  /** Also pages without an account, and while the program quits. */
  readonly open?: true;
  /** Updates wait until the call has ended. */
  readonly tracked?: true;
  /** Names an account, but has an answer for another one than the signed-in, too. */
  readonly anyAccount?: true;
}

export interface Call<
  Channel extends string = string,
  Args extends readonly Argument[] = readonly Argument[],
  Result extends z.core.$ZodType = z.core.$ZodType,
> extends CallRules {
  readonly kind: "call";
  readonly channel: Channel;
  readonly args: Args;
  readonly result: Result;
}

export interface BlockingCall<
  Channel extends string = string,
  Args extends readonly Argument[] = readonly Argument[],
  Result extends z.core.$ZodType = z.core.$ZodType,
> {
  readonly kind: "blocking";
  readonly channel: Channel;
  readonly args: Args;
  readonly result: Result;
}

export interface Post<
  Channel extends string = string,
  Args extends readonly Argument[] = readonly Argument[],
> {
  readonly kind: "post";
  readonly channel: Channel;
  readonly args: Args;
}

export interface PageEvent<
  Channel extends string = string,
  Payload extends z.core.$ZodType = z.core.$ZodType,
> {
  readonly kind: "event";
  readonly channel: Channel;
  readonly payload: Payload;
}

export interface Signal<Channel extends string = string> {
  readonly kind: "signal";
  readonly channel: Channel;
}

export interface Local<Value = unknown> {
  readonly kind: "local";
  /** Only the type carries it. */
  readonly value?: Value;
}

export type Member = Call | BlockingCall | Post | PageEvent | Signal | Local;

/**
 * A question to the main process. The page gets a promise; it rejects with a sentence for the user.
 */
export const call = <
  const Channel extends string,
  const Args extends readonly Argument[],
  Result extends z.core.$ZodType,
>(
  channel: Channel,
  args: Args,
  result: Result,
  rules: CallRules = {},
): Call<Channel, Args, Result> => ({ kind: "call", channel, args, result, ...rules });

/**
 * A question for which the page stands still. The guard lets it pass; its handler checks who asks.
 */
export const blocking = <
  const Channel extends string,
  const Args extends readonly Argument[],
  Result extends z.core.$ZodType,
>(
  channel: Channel,
  args: Args,
  result: Result,
): BlockingCall<Channel, Args, Result> => ({ kind: "blocking", channel, args, result });

/** A message without an answer. The guard lets it pass; its handler checks who sends. */
export const post = <const Channel extends string, const Args extends readonly Argument[]>(
  channel: Channel,
  args: Args,
): Post<Channel, Args> => ({ kind: "post", channel, args });

/**
 * A message of the main process. The page gives a listener and gets the function that removes it.
 */
export const event = <const Channel extends string, Payload extends z.core.$ZodType>(
  channel: Channel,
  payload: Payload,
): PageEvent<Channel, Payload> => ({ kind: "event", channel, payload });

/** An event whose listeners get no argument at all. */
export const signal = <const Channel extends string>(channel: Channel): Signal<Channel> => ({
  kind: "signal",
  channel,
});

/** A value or function that the page has by itself. */
export const local = <Value>(): Local<Value> => ({ kind: "local" });
