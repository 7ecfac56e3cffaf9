import type { GeminiContent, GeminiPart } from "./content.ts";

/** Bytes. The API refuses requests of 20 MB, and what a search finds is still to be added. */
export const largestRequest = 19_000_000;
/** Whatever changes early in a conversation costs what the service remembers of it, so it changes seldom. */
const roomyStep = 2_000_000;

const note =
  "[Pictures or documents are left out here, since one request can't carry them all. Open them again, fewer or smaller, if they are needed.]";

/**
 * The conversation without its oldest pictures, so that it is shorter by `excess` bytes. Those of the newest
 * user message go last: they only do when the request could never be sent with them.
 */
export function leaveOutPictures(
  contents: readonly GeminiContent[],
  excess: number,
): GeminiContent[] {
  const newest = contents.findLast(isPrompt);
  const others = contents.filter((content) => content !== newest);
  const left = new Set<GeminiPart>();
  let saved = 0;
  const leave = (pictures: readonly GeminiPart[], wanted: number) => {
    for (const picture of pictures) {
      if (saved >= wanted) return;
      left.add(picture);
      saved += picture.inlineData!.data.length;
    }
  };
  leave(others.flatMap(picturesOf), Math.ceil(excess / roomyStep) * roomyStep);
  if (newest) leave(picturesOf(newest), excess);
  return contents.map(({ role, parts }) => ({
    role,
    parts: parts.map((part) => (left.has(part) ? { text: note } : withoutPictures(part, left))),
  }));
}

/** Only what the user says stands before the results of calls, or brings pictures beside them. */
const isPrompt = ({ role, parts }: GeminiContent) =>
  role === "user" && (!parts[0]?.functionResponse || parts.some((part) => part.inlineData));

const picturesOf = ({ parts }: GeminiContent) =>
  parts
    .flatMap((part) => [part, ...(part.functionResponse?.parts ?? [])])
    .filter((part) => part.inlineData);

/** A result holds its text apart from its pictures. */
function withoutPictures(part: GeminiPart, left: ReadonlySet<GeminiPart>): GeminiPart {
  const { functionResponse } = part;
  const kept = functionResponse?.parts?.filter((picture) => !left.has(picture));
  if (!functionResponse || kept?.length === functionResponse.parts?.length) return part;
  const texts = Object.entries(functionResponse.response);
  const response = Object.fromEntries(
    texts.map(([key, text]) => [key, `${String(text)}\n${note}`]),
  );
  return { ...part, functionResponse: { ...functionResponse, response, parts: kept ?? [] } };
}
