import { MAX_WEB_SEARCH_QUERIES } from "@zundra/gateway/tools/search-tools";
import { UNDERSTANDING_TOOLS } from "@zundra/protocol/tool-names";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { sha256 } from "@zundra/system/sha256";

type Fields = Record<string, unknown>;

/** Names a call by its arguments, however they were written. Nothing for tools that need no such name. */
export function searchArgumentKey(tool: string, args: unknown): string | undefined {
  if (!isRecord(args)) return undefined;
  const parts = keyParts(tool, args);
  return parts && sha256(JSON.stringify(parts));
}

function keyParts(tool: string, args: Fields): unknown[] | undefined {
  if (args.batch !== undefined || wholeArguments.has(tool)) return [tool, orderedJson(args)];
  const query = trimmedText(args.query);
  switch (tool) {
    case "read_url":
      return [
        tool,
        valuesOf(args, "url", "urls"),
        text(args.focus),
        text(args.mode) || "context",
        args.position ?? 0,
      ];
    case "web_search":
      return webSearchParts(tool, args);
    case "search_images":
      return query
        ? [
            tool,
            query,
            args.count ?? 4,
            text(args.aspect_preference) || "any",
            Array.isArray(args.source_urls) && distinct(args.source_urls),
          ]
        : undefined;
    case "search_video":
      return query
        ? [
            tool,
            query,
            args.count ?? 4,
            text(args.platform) || "auto",
            args.analyze_timeline === true,
            text(args.focus),
            text(args.complexity) || "simple",
          ]
        : undefined;
    case "search_audio":
      return query
        ? [
            tool,
            query,
            args.count ?? 2,
            text(args.platform) || "auto",
            text(args.kind) || "auto",
            text(args.title),
            text(args.creator),
          ]
        : undefined;
    case "search_places":
      return query
        ? [
            tool,
            query,
            args.latitude ?? null,
            args.longitude ?? null,
            text(args.mode) || "auto",
            distinct(valuesOf(args, "url", "urls")),
          ]
        : undefined;
    case "generate_image":
    case "edit_image":
      return imageParts(tool, args);
    default:
      return undefined;
  }
}

const text = trimmedText;

const wholeArguments: ReadonlySet<string> = new Set([
  "read_images",
  ...UNDERSTANDING_TOOLS,
  "render_chart",
  "render_dashboard",
  "generate_podcast",
  "schedule_task",
]);

function webSearchParts(tool: string, args: Fields): unknown[] {
  const { query, queries } = args;
  const count = (typeof query === "string" ? 1 : 0) + (Array.isArray(queries) ? queries.length : 0);
  const isRefused = count < 1 || count > MAX_WEB_SEARCH_QUERIES;
  return [
    tool,
    distinct(valuesOf(args, "query", "queries")),
    text(args.mode) || "auto",
    distinct(valuesOf(args, "url", "urls")),
    ...(isRefused ? [count] : []),
  ];
}

const imageOptions = [
  "aspect_ratio",
  "image_size",
  "background",
  "thinking_level",
  "task",
  "grounding",
  "mask_path",
];

function imageParts(tool: string, args: Fields): unknown[] | undefined {
  if (!text(args.prompt) && text(args.task) !== "upscale") return undefined;
  const options = imageOptions.flatMap((name) =>
    text(args[name]) ? [name, text(args[name])] : [],
  );
  const references = valuesOf(args, "reference_path", "reference_paths");
  return [tool, text(args.prompt), text(args.title), references, options];
}

/** What was given as one, and then what was given as several. */
function valuesOf(args: Fields, one: string, several: string): string[] {
  const { [one]: single, [several]: others } = args;
  const values: unknown[] = [single, ...(Array.isArray(others) ? (others as unknown[]) : [])];
  return values.map(text).filter(Boolean);
}

const distinct = (values: readonly unknown[]) => [...new Set(values.map(text).filter(Boolean))];

/** JSON in which the order of an object's fields doesn't matter. */
function orderedJson(value: unknown): string {
  return JSON.stringify(value, (_key, part: unknown) =>
    isRecord(part)
      ? Object.fromEntries(Object.entries(part).toSorted(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}
