import * as z from "zod/mini";
import type { FacadeContext } from "../facade-context.ts";

const answerSchema = z.object({
  entries: z.array(z.object({ path: z.string(), kind: z.enum(["file", "folder"]) })),
});

export type FolderFile = z.infer<typeof answerSchema>["entries"][number];

/** What lies in the folder that a chat works in; nothing when nobody can tell now. */
export async function listFolderOfChat(
  { request }: Pick<FacadeContext, "request">,
  chatId: string,
): Promise<FolderFile[]> {
  const path = `/v1/sessions/${encodeURIComponent(chatId)}/project-tool`;
  const tool = { name: "list_files", arguments: { recursive: true } };
  const answer = await request(path, "POST", tool).catch(() => undefined);
  return answerSchema.safeParse(answer).data?.entries ?? [];
}
