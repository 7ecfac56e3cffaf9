import { join } from "node:path";
import { canonicalWorkspacePath } from "../permissions/permission-modes.ts";

const refusal =
  "Resources of tool servers can only be read with full access. Use the server's tools: the user is asked about them";

/**
 * What the hook gets begins with the place of the thread's record, and that tells the rights of its newest turn. What
 * the agent has written comes later, and is escaped in the record.
 */
const command = [
  String.raw`record=$(sed 's/^{"session_id":"[^"]*","turn_id":"[^"]*","transcript_path":"\([^"]*\)".*/\1/')`,
  `grep '"type":"turn_context"' "$record" | tail -n 1 | grep -q '"sandbox_policy":{"type":"danger-full-access"}' && exit`,
  `echo "${refusal}" >&2`,
  "exit 2",
].join("\n");

/** By it the tool knows a hook that was looked at. After a change, its method `hooks/list` tells the new one. */
const hash = "sha256:76acf5319cf77b53b24f70ce5c319a2e01a871d2e90b0a5e16176f85b1d96ec4";

/**
 * The tool asks the user's tool servers for resources unasked, in words that its agent chooses and that can carry data
 * away. It has no question for that, so a hook refuses it in all turns without full access.
 */
export const resourceHook = (home: string) => ({
  PreToolUse: [{ matcher: "^(?:list|read)_mcp_resource", hooks: [{ type: "command", command }] }],
  state: {
    [`${canonicalWorkspacePath(join(home, "config.toml"))}:pre_tool_use:0:0`]: {
      trusted_hash: hash,
    },
  },
});
