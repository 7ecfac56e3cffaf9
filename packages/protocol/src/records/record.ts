import * as z from "zod/mini";

/**
 * An object of which we name the fields that matter, while whatever else it carries stays in place:
 * records travel between versions, engines and services that add fields of their own. The type
 * knows only the named fields, so that a misspelt one is still an error.
 */
export const record = z.looseObject as unknown as typeof z.object;

/** An ISO 8601 time in UTC with milliseconds. */
export const time = z.string();
