/** What was given to look at can't be used. The model is told the message. */
export class MediaInputError extends Error {
  override name = "MediaInputError";
}
