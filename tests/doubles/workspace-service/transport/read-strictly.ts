import * as z from "zod/mini";
import { WrongRequest } from "./refusal.ts";

/** A value in its form. The schemas let unknown members pass, for later versions; here each is a mistake. */
export function readStrictly<Value>(form: z.ZodMiniType<Value>, given: unknown): Value {
  const { success, data, error } = form.safeParse(given);
  if (!success) throw new WrongRequest(z.prettifyError(error));
  const [unknown] = unknownMembers(given, data);
  if (unknown) throw new WrongRequest(`"${unknown}" is unknown here`);
  return data;
}

function unknownMembers(given: unknown, known: unknown): string[] {
  if (typeof given !== "object" || typeof known !== "object" || !given || !known) return [];
  return Object.entries(given).flatMap(([name, value]) =>
    Object.hasOwn(known, name)
      ? unknownMembers(value, known[name as keyof typeof known]).map((inner) => `${name}.${inner}`)
      : [name],
  );
}
