import { createTranslator, messages } from "@zundra/localization/strings";
import type { TextParameters, Translate } from "@zundra/localization/strings";
import { errorMarker } from "./error-markers.ts";

const english = createTranslator();

/**
 * A failure that the user can read of: `key` names the sentence in the catalogue. Of an error only its message
 * crosses to pages, other processes and devices, and into what is stored. So the message begins with a mark that
 * tells the key, and whoever shows it translates it with `userErrorText`. The English sentence behind the mark is
 * for developers and agents.
 */
export class UserError extends Error {
  override name = "UserError";

  constructor(key: string, parameters: TextParameters = {}, options?: ErrorOptions) {
    const isFilled = Object.keys(parameters).length > 0;
    const filled = isFilled ? `:${encodeURIComponent(JSON.stringify(parameters))}` : "";
    super(`${errorMarker("text", key + filled)} ${english(key, parameters)}`, options);
  }
}

/** A failure whose message is shown as it stands: words of the user's own language, or those of a service. */
export const forUser = (message: string, cause?: unknown): Error =>
  Object.assign(new Error(message, { cause }), { userFacing: true });

const textMarker = /\[zundra:text:([\w.-]+)(?::([^\]]*))?\] ?/;

/** The sentence of a `UserError` in the language of `translate`; nothing when the message is of no such error. */
export function userErrorText(message: string, translate: Translate): string | undefined {
  const [, key = "", filled] = textMarker.exec(message) ?? [];
  return Object.hasOwn(messages, key) ? translate(key, parametersOf(filled)) : undefined;
}

/** For places that show what a failure says, whoever said it. */
export const readableText = (message: string, translate: Translate): string =>
  userErrorText(message, translate) ?? message;

/** Messages come from outside, too, and may be cut off. */
function parametersOf(filled: string | undefined): TextParameters | undefined {
  try {
    return filled ? (JSON.parse(decodeURIComponent(filled)) as TextParameters) : undefined;
  } catch {
    return undefined;
  }
}
