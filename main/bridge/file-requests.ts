import type { BridgeRequest } from "@zundra/protocol/bridge";
import { type BridgeContext, BridgeError, type LiveMount } from "./context.ts";
import { newBackup } from "./rollback.ts";

/** Works on the files of a mounted folder as the service asks. Whether it may was decided before. */
export async function serveFileRequest(
  context: Pick<BridgeContext, "folder">,
  { record, io }: LiveMount,
  { method, params }: Pick<BridgeRequest, "method" | "params">,
): Promise<unknown> {
  // What the request itself says of a copy doesn't count.
  const backup = () => newBackup(context, record.id);
  switch (method) {
    case "bridge.fs.list":
      return io.call("list", params);
    case "bridge.fs.read":
      return io.call("read", params);
    case "bridge.fs.read-range":
      return io.call("readRange", params);
    case "bridge.fs.write":
      // Without content it would be a removal, which somebody else may have agreed to.
      if (typeof params.data !== "string") throw new BridgeError("scope");
      return io.call("write", { ...params, backup: backup() });
    case "bridge.fs.remove":
      return io.call("write", { ...params, data: null, backup: backup() });
    default:
      throw new BridgeError("unavailable");
  }
}
