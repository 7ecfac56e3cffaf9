import * as z from "zod/mini";
import { catch as recover } from "zod/mini";

const text = (length: number, message?: string) =>
  z.string(message).check(z.maxLength(length, message));

/** Ids of all kinds, names, short words. */
export const id = text(1024);
export const chatId = { chatId: id };

export const accountChanged = "Workspace identity changed.";

/**
 * The account that the page works for. It comes first, and the guard refuses a call for another one
 * than the signed-in.
 */
export const uid = { uid: text(1024, accountChanged) };

/** Paths and addresses. */
export const path = text(32_768);

/**
 * What people write and paste. Operations have limits of their own below this one, and words for
 * them.
 */
export const longText = text(8 * 1024 * 1024);

/** For what is never refused: everything else counts as `fallback`. */
export const orElse = <Schema extends z.ZodMiniType>(schema: Schema, fallback: z.output<Schema>) =>
  recover(schema, fallback) as unknown as z.ZodMiniType<z.output<Schema>, z.input<Schema>>;

/** For what a newer service may say in other words: then it is as if nothing had been said. */
export const ifKnown = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.optional(recover(z.optional(schema), undefined)) as unknown as z.ZodMiniOptional<Schema>;

/** On only when the page says exactly true. */
export const flag = orElse(z.boolean(), false);
export const optionalFlag = z._default(flag, false);

/** What the operation has an answer to, whatever it is. `Value` is what pages send. */
export const unchecked = <Value>() => z.unknown() as unknown as z.ZodMiniType<Value, Value>;

/** An object whose fields the operation checks itself, with words of its own for every fault. */
export const input = <Value extends object>() =>
  z.record(z.string(), z.unknown()) as unknown as z.ZodMiniType<Value, Value>;

/** No answer but that it is done. */
export const nothing = z.void();
