import { rasterMime } from "@zundra/system/raster-mime";
import type { LookedAt } from "@zundra/protocol/tool-finds/looked-at";
import type { ToolCallResult, ToolImagePart } from "@zundra/protocol/tool-results";
import { isRecord, textOf, trimmedText } from "@zundra/protocol/values";
import { MediaInputError } from "../interactions.ts";

export const mostImages = 16;
const mostTasks = 8;
/**
 * All pictures of a call together. With more, Claude Code gives up the program's tools for the rest of the turn, and
 * Google refuses the whole conversation.
 */
const largestShownBytes = 10 * 1024 * 1024;

/** A question about some pictures. */
export interface ImageTask {
  id: string;
  question: string;
  paths: string[];
  group?: string;
  complexity?: string;
  resolution?: string;
}

/** The questions of a call. With `isAbsolute` the pictures lie on this computer. */
export function imageTasks(
  { tasks }: Record<string, unknown>,
  isAbsolute?: (path: string) => boolean,
): ImageTask[] {
  if (!Array.isArray(tasks) || tasks.length === 0 || tasks.length > mostTasks) {
    throw new MediaInputError(`Give 1 to ${mostTasks} image tasks.`);
  }
  const read = tasks.map((task: unknown) => readTask(task, isAbsolute));
  if (new Set(read.map(({ id }) => id)).size < read.length) {
    throw new MediaInputError("Each image task needs an id of its own.");
  }
  return read;
}

function readTask(task: unknown, isAbsolute: ((path: string) => boolean) | undefined): ImageTask {
  const given = isRecord(task) ? task : {};
  const { paths } = given;
  const id = trimmedText(given.id);
  const question = trimmedText(given.question);
  const isList = Array.isArray(paths) && paths.length > 0 && paths.every(Boolean);
  if (!id || !question || !isList || !paths.every((path) => typeof path === "string")) {
    throw new MediaInputError("Each image task needs an id, a question and paths.");
  }
  if (isAbsolute && !paths.every(isAbsolute)) {
    throw new MediaInputError("Give absolute paths of pictures.");
  }
  const options = ["group", "complexity", "resolution"].flatMap((name) => {
    const value = trimmedText(given[name]);
    return value ? [[name, value]] : [];
  });
  return { id, question, paths: [...new Set(paths)], ...Object.fromEntries(options) };
}

export function imageTaskPaths(tasks: readonly ImageTask[]): string[] {
  return [...new Set(tasks.flatMap(({ paths }) => paths))];
}

/** Questions that a model answers in one look at their pictures. */
export interface ImageGroup {
  id: string;
  paths: string[];
  question: string;
  options: Record<string, string>;
}

/** Puts questions together that name one group, or the same pictures. */
export function planImageTasks(
  tasks: readonly ImageTask[],
  signal?: AbortSignal,
): { groups: ImageGroup[] } {
  signal?.throwIfAborted();
  const groups = new Map<string, ImageTask[]>();
  for (const task of tasks) {
    const key = task.group ? `group ${task.group}` : task.paths.toSorted().join("\n");
    groups.set(key, [...(groups.get(key) ?? []), task]);
  }
  return { groups: [...groups.values()].map(groupOf) };
}

function groupOf(tasks: readonly ImageTask[]): ImageGroup {
  const [first] = tasks;
  const has = (name: "complexity" | "resolution", value: string) =>
    tasks.some((task) => task[name] === value);
  return {
    id: first?.id ?? "",
    paths: imageTaskPaths(tasks),
    question:
      tasks.length === 1
        ? (first?.question ?? "")
        : tasks.map(({ id, question }) => `${id}: ${question}`).join("\n"),
    options: {
      ...(has("complexity", "complex") && { complexity: "complex" }),
      ...(has("resolution", "high") && { resolution: "high" }),
    },
  };
}

export interface ImageReading {
  signal: AbortSignal;
  read: (path: string) => Promise<Uint8Array>;
  inputError: (message: string) => Error;
  /** What to say of a file that couldn't be read. */
  readError: (error: unknown) => string;
}

/** Reads pictures for the calling model itself. What can't be read is told beside the others. */
export async function readImagePaths(
  given: unknown,
  { signal, read, inputError, readError }: ImageReading,
): Promise<ToolCallResult> {
  const paths = Array.isArray(given) ? [...new Set(given.map(textOf))] : [];
  if (paths.length === 0 || paths.includes("") || paths.length > mostImages) {
    throw inputError(`Give the paths of 1 to ${mostImages} pictures.`);
  }
  const images: ToolImagePart[] = [];
  const items: (LookedAt & { status: "completed" | "failed" })[] = [];
  let room = largestShownBytes;
  for (const path of paths) {
    signal.throwIfAborted();
    const item = {
      source: path,
      title: path.split(/[/\\]/).at(-1) ?? path,
      coverage: undefined,
      thumbnailUrl: undefined,
      truncated: undefined,
      error: undefined,
    };
    try {
      const bytes = await read(path);
      images.push(imagePart(bytes, room, inputError));
      room -= bytes.length;
      items.push({ ...item, status: "completed" });
    } catch (error) {
      signal.throwIfAborted();
      const reason = { code: "media-unreadable", message: readError(error) };
      items.push({ ...item, status: "failed", error: reason });
    }
  }
  const text = `Read ${images.length} of ${paths.length} images into the current model context.`;
  const notes = items.flatMap(({ title, error }) => (error ? `${title}: ${error.message}` : []));
  return {
    content: [
      { type: "text", text },
      ...images,
      ...(notes.length > 0 ? [{ type: "text" as const, text: notes.join("\n") }] : []),
    ],
    structuredContent: {
      source: "local",
      text,
      items,
      ...(images.length === 0
        ? { error: { code: "image-read-failed" } }
        : images.length < paths.length && { partialFailure: true }),
    },
    ...(images.length === 0 && { isError: true }),
  };
}

function imagePart(
  bytes: Uint8Array,
  room: number,
  inputError: (message: string) => Error,
): ToolImagePart {
  const mimeType = rasterMime(bytes);
  if (!mimeType) throw new Error("This is no picture.");
  if (bytes.length > largestShownBytes) {
    throw inputError("This image is too large to be shown to the model. Make it smaller first.");
  }
  if (bytes.length > room) {
    throw inputError("Together these images are too large. Read this one in a call of its own.");
  }
  return { type: "image", data: Buffer.from(bytes).toString("base64"), mimeType };
}

/** What the file of a found picture is called. The title is a stranger's, and goes into a path. */
export function imageArtifactStem({ title }: Record<string, unknown>): string {
  const words = textOf(title)
    .replace(/[^A-Za-z0-9_-]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return words.slice(0, 60).replace(/-+$/, "") || "image";
}
