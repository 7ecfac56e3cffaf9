import type { Caller, CallHandler, PageCalls, Unsubscribe } from "./desktop-shell.ts";
import type { Outcome, PackedValues } from "./in-page/messages.ts";
import { unpack } from "./in-page/packed-values.ts";

type PostListener = (caller: Caller, args: readonly unknown[]) => void;

/** Takes calls of pages to their handlers. */
export class ShellPageCalls implements PageCalls {
  readonly #handlers = new Map<string, CallHandler>();
  readonly #blockingHandlers = new Map<string, CallHandler>();
  readonly #listeners = new Map<string, Set<{ listener: PostListener }>>();

  handle(channel: string, handler: CallHandler): Unsubscribe {
    return register(this.#handlers, channel, handler);
  }

  handleBlocking(channel: string, handler: CallHandler): Unsubscribe {
    return register(this.#blockingHandlers, channel, handler);
  }

  on(channel: string, listener: PostListener): Unsubscribe {
    const entry = { listener };
    const entries = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, entries.add(entry));
    return () => void entries.delete(entry);
  }

  call(caller: Caller, channel: string, args: PackedValues): Promise<Outcome> {
    return answer(this.#handlers, caller, channel, args);
  }

  callBlocking(caller: Caller, channel: string, args: PackedValues): Promise<Outcome> {
    return answer(this.#blockingHandlers, caller, channel, args);
  }

  post(caller: Caller, channel: string, args: PackedValues): void {
    for (const { listener } of this.#listeners.get(channel) ?? []) {
      try {
        listener(caller, unpack(args));
      } catch (error) {
        console.error(error);
      }
    }
  }
}

async function answer(
  handlers: ReadonlyMap<string, CallHandler>,
  caller: Caller,
  channel: string,
  args: PackedValues,
): Promise<Outcome> {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers "${channel}".`);
    return { value: await handler(caller, unpack(args)) };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

function register(
  handlers: Map<string, CallHandler>,
  channel: string,
  handler: CallHandler,
): Unsubscribe {
  if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
  handlers.set(channel, handler);
  return () => {
    if (handlers.get(channel) === handler) handlers.delete(channel);
  };
}
