import { sha256HexSchema as hash } from "@zundra/protocol/schemas";
import * as z from "zod/mini";

const text = z.string();
const count = z.int().check(z.gte(0));
const MiB = 1024 * 1024;
/** Bytes in base64. */
const dataOf = (maximumBytes: number) =>
  text.check(z.regex(/^[A-Za-z0-9+/]*={0,2}$/), z.maxLength(Math.ceil(maximumBytes / 3) * 4));
const flag = z.boolean();
const ports = z.strictObject({ ports: z.array(count) });
const cancelled = z.strictObject({ cancelled: z.literal(true) });
const accepted = z.strictObject({ accepted: flag });
const ended = z.strictObject({ ended: z.literal(true) });
const any = z.looseObject({});
const range = z.strictObject({
  offset: count,
  size: count,
  version: text,
  data: dataOf(MiB),
});
const git = z.strictObject({
  repository: flag,
  current: z.nullable(text),
  detached: flag,
  branches: z.array(text),
  worktrees: z.optional(
    z.array(
      z.strictObject({ folder: text, branch: z.nullable(text), locked: flag, prunable: flag }),
    ),
  ),
  requiresDesktopMount: z.optional(z.literal(true)),
});
const attachment = z.strictObject({
  id: text,
  name: text,
  path: text,
  kind: text,
  size: count,
  reference: z.optional(z.unknown()),
});

/** What a device answers to each request that it can be sent. */
export const results = {
  "bridge.request.cancel": cancelled,
  "bridge.fs.list": z
    .array(z.strictObject({ name: text, path: text, kind: z.enum(["file", "directory"]) }))
    .check(z.maxLength(40_000)),
  "bridge.fs.read": z.strictObject({
    data: dataOf(4 * MiB),
    size: count,
    mode: count,
    sha256: z.optional(hash),
  }),
  "bridge.fs.read-range": range,
  "bridge.fs.write": z.strictObject({ sha256: hash }),
  "bridge.fs.remove": z.strictObject({ sha256: z.null() }),
  "bridge.fs.search": z.strictObject({
    hits: z.array(z.strictObject({ path: text, line: count, text })).check(z.maxLength(100)),
    truncated: flag,
    filesSearched: count,
  }),
  "bridge.sync.barrier": z.strictObject({ revision: z.nullable(text) }),
  "bridge.exec.describe": z.strictObject({ sha256: hash, commands: z.array(z.unknown()) }),
  "bridge.exec.run": z.strictObject({
    exitCode: z.nullable(z.int()),
    output: text.check(z.maxLength(256 * 1024)),
    truncated: flag,
  }),
  "bridge.exec.cancel": cancelled,
  "bridge.git.branches": git,
  "bridge.git.switch": git,
  "bridge.git.worktree": git,
  "bridge.preview.ports": ports,
  "bridge.attachment.transfer": z.union([z.strictObject({ offset: count }), attachment, cancelled]),
  "bridge.turn.control": any,
  "bridge.subscription.steer": z.strictObject({ accepted: z.literal(true) }),
  "bridge.google-workspace.call": z.unknown(),
  "bridge.device.call": any,
  "bridge.device.read-range": range,
  "bridge.device.rollback": any,
  "bridge.preview.device-ports": ports,
  "bridge.preview.device-read": z.strictObject({
    status: count,
    type: text,
    data: dataOf(64 * MiB),
    contentRange: z.optional(text),
  }),
  "bridge.browser.answer": accepted,
  "bridge.computer.answer": accepted,
  "bridge.browser.end": ended,
  "bridge.computer.end": ended,
  "bridge.browser.call": z.unknown(),
  "bridge.computer.call": z.unknown(),
  "bridge.browser.transfer": z.union([
    z.strictObject({ received: count, complete: flag }),
    z.strictObject({ data: dataOf(MiB), offset: count, size: count }),
  ]),
};

export type BridgeMethod = keyof typeof results;

const failures = ["scope", "denied", "conflict", "expired", "unavailable", "failed", "offline"];

/** With what a request can fail. Few say why. */
export function failuresOf(method: BridgeMethod): readonly string[] {
  if (method === "bridge.request.cancel") return [];
  if (method === "bridge.turn.control") return ["scope", "failed", "offline"];
  if (method === "bridge.attachment.transfer") return failures.filter((code) => code !== "denied");
  const isSilent = /^bridge\.(?:subscription|google-workspace|browser)\./.test(method);
  return isSilent ? ["failed", "offline"] : failures;
}
