import { attachmentExtension } from "@zundra/protocol/attachment-types";
import { MediaInputError } from "./media-input-error.ts";
import { readDocument } from "./research/reading-threads.ts";

/** Characters. What is longer would leave a model no room for the conversation. */
const longestText = 1_000_000;
const cutNote =
  "[The rest of this document is left out. `read_document` answers questions about all of it.]";

/** The words of an attached document, or "" where none can be read. */
export async function extractOfficeAttachmentText(
  name: string,
  type: string,
  bytes: Uint8Array,
): Promise<string> {
  const extension = /\.\w+$/.exec(name)?.[0].toLowerCase() ?? attachmentExtension(type) ?? "";
  try {
    const { text, truncated } = await readDocument({
      bytes,
      extension,
      maximumLength: longestText,
    });
    return truncated ? `${text}\n\n${cutNote}` : text;
  } catch (error) {
    if (error instanceof MediaInputError) return "";
    throw error;
  }
}
