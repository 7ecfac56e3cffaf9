import { parseAddress } from "@zundra/protocol/addresses";
import { isRecord } from "@zundra/protocol/values";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { sessionPath } from "../session/acknowledgement.ts";

const leaseForm = /^[\da-f-]{36}$/;
const secretForm = /^#[\w-]{43}$/;

/** Shows what a chat's programs serve where the chat works. */
export function workspacePreviewGroup({
  account,
  service,
}: FacadeContext): Pick<WorkspaceApi, "workspacePreview"> {
  const isPreviewAddress = (url: unknown, lease: unknown, port: number): url is string => {
    const address = parseAddress(url);
    if (!address || typeof lease !== "string" || !leaseForm.test(lease)) return false;
    const { protocol, username, password, port: own, search, hash, origin, pathname } = address;
    const isPlain = protocol === "https:" && !username && !password && !own && !search;
    const place = origin + pathname;
    const places = [
      `${service.previewSandboxOrigin}/p/${lease}/${port}/`,
      `${service.previewOrigin}/__zundra/open`,
    ];
    return isPlain && secretForm.test(hash) && places.includes(place);
  };

  return {
    workspacePreview: {
      async open(chatId, port, path) {
        const { client } = account();
        const place = sessionPath(chatId);
        const ask = () =>
          client.request(`${place}/preview`, "POST", { port, path, canvasVersion: 2 });
        const answer = await ask().catch(async (error: unknown) => {
          // What the chat works with has been put away in the meantime.
          if ((error as { status?: unknown }).status !== 410) throw error;
          await client.request(`${place}/prewarm`, "POST").catch(() => undefined);
          return ask();
        });
        const { lease, url, port: served } = isRecord(answer) ? answer : {};
        if (served !== port || !isPreviewAddress(url, lease, port)) {
          throw new Error("Invalid project preview binding");
        }
        return { url };
      },
    },
  };
}
