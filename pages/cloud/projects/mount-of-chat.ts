import type { MountStatus } from "@zundra/protocol/records/device-bridge";
import type { FacadeContext } from "../facade-context.ts";

/** The folder of this computer in which the chat works, if it does. */
export async function mountOfChat(
  { host, account }: Pick<FacadeContext, "host" | "account">,
  chatId: string,
): Promise<MountStatus | undefined> {
  const from = account();
  const [{ chat }, status] = await Promise.all([
    from.client.documents.get(chatId),
    host.localBridge?.status?.().catch(() => undefined),
  ]);
  from.ensureCurrent();
  return status?.mounts.find(({ workspaceId }) => workspaceId === chat.workspaceId);
}
