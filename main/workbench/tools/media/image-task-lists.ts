import { isAbsolute } from "node:path";
import { MediaInputError } from "@zundra/gateway/interactions";
import {
  type ImageTask,
  imageTaskPaths,
  imageTasks,
  mostImages,
  planImageTasks,
} from "@zundra/gateway/tools/images";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { textOf } from "@zundra/protocol/values";
import { text } from "../tool-answers.ts";
import type { ToolCall } from "../tool-call.ts";
import { readLocalImages } from "./read-images.ts";

/** Answers questions about groups of pictures, and reads each picture once. */
export async function imageTaskList(call: ToolCall): Promise<ToolCallResult> {
  const { args, lease, tool } = call;
  const tasks = imageTasks(args, lease.owner.readPath ? undefined : isAbsolute);
  if (tool === "read_images" && imageTaskPaths(tasks).length > mostImages) {
    throw new MediaInputError(`Read at most ${mostImages} distinct images in one task list.`);
  }
  const group = textOf(args.read_group);
  const key = JSON.stringify({ name: tool, tasks });
  const known = group ? lease.imageReadGroups.get(group) : undefined;
  if (known && known.key !== key) throw new MediaInputError("The shared image group changed.");
  // The first call may still be reading; if it fails, the next one tries.
  const found = await known?.result.catch(() => undefined);
  if (found && !found.isError) return reuse(call, found);

  const result = tool === "inspect_images" ? inspect(call, tasks) : read(call, tasks);
  if (group) lease.imageReadGroups.set(group, { key, result });
  return result;
}

const asked = (tasks: readonly ImageTask[]) => tasks.map(({ id, question }) => ({ id, question }));

async function inspect(call: ToolCall, tasks: readonly ImageTask[]): Promise<ToolCallResult> {
  const { request, signal, entry } = call;
  const grouping = planImageTasks(tasks, signal);
  const entries = grouping.groups.map(({ id, paths, question, options }) => ({
    id,
    arguments: { paths, focus: question, ...options },
  }));
  request.batch = { items: new Map(), grouping };
  const order = { request, args: call.args, signal, entry };
  const result = await call.surroundings.runBatch(entries, order);
  const structuredContent = { ...result.structuredContent, grouping, tasks: asked(tasks) };
  return { ...result, structuredContent };
}

async function read(call: ToolCall, tasks: readonly ImageTask[]): Promise<ToolCallResult> {
  const grouping = planImageTasks(tasks, call.signal);
  const result = await readLocalImages(call, imageTaskPaths(tasks));
  const structuredContent = { ...result.structuredContent, grouping, tasks: asked(tasks) };
  call.publish(structuredContent);
  return { ...result, structuredContent };
}

/** The agent has the pictures already, and nothing is paid for twice. */
function reuse(call: ToolCall, { structuredContent = {} }: ToolCallResult): ToolCallResult {
  const {
    billing: _billing,
    usage: _usage,
    inferenceRequests: _requests,
    ...found
  } = structuredContent;
  const payload = { ...found, source: "local", reused: true };
  call.publish(payload);
  const words =
    call.tool === "read_images"
      ? "These images were jointly read by the preceding call. Reuse the supplied pixels and task grouping."
      : textOf(structuredContent.text);
  return { content: [text(words)], structuredContent: payload };
}
