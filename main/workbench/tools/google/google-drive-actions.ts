import { randomUUID } from "node:crypto";
import { textPart } from "@zundra/gateway/tools/answer-length";
import { isRecord, textOf } from "@zundra/protocol/values";
import { decodeText } from "@zundra/system/decode-text";
import {
  type Action,
  type Arguments,
  type WorkspaceApi,
  WorkspaceError,
  type WorkspaceRequest,
} from "./google-workspace-api.ts";

const driveHome = "https://drive.google.com/drive/my-drive";
const snippetLength = 220;
/** Bytes. */
const largestText = 4 * 1024 * 1024;

const fileFields = "fields=id,name,webViewLink,mimeType";
const appType = (kind: string) => `application/vnd.google-apps.${kind}`;

const escaped = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

/** Headings and paragraphs as a page, which Google makes a document of. */
function documentPage(title: string, content: string): string {
  const blocks = content
    .split(/\n{2,}/)
    .map((block) => block.trim())
    .filter(Boolean)
    .map((block) => {
      const [, marks, heading] = /^(#{1,3}) ([^]*)$/.exec(block) ?? [];
      if (marks && heading) return `<h${marks.length}>${escaped(heading)}</h${marks.length}>`;
      return `<p>${escaped(block).replaceAll("\n", "<br>")}</p>`;
    });
  const body = content.startsWith("<") ? content : blocks.join("\n");
  const name = title.replace(/[<>&"]/g, "");
  return `<!DOCTYPE html><html><head><meta charset="UTF-8"><title>${name}</title></head><body>${body}</body></html>`;
}

const quoted = (cell: unknown) => {
  const text = typeof cell === "string" ? cell : JSON.stringify(cell ?? "");
  return `"${(text === '""' ? "" : text).replaceAll('"', '""')}"`;
};

function sheetData(rows: unknown, content: string): string {
  const lines = Array.isArray(rows)
    ? rows.map((row: unknown) => (Array.isArray(row) ? row : [row]).map(quoted).join(","))
    : [];
  return lines.join("\r\n") || content || "Column A,Column B\r\nValue 1,Value 2";
}

/** A file together with what is said of it. */
function multipart(kind: string, metadata: object, type: string, body: string): WorkspaceRequest {
  const boundary = `zundra_${kind}_${randomUUID().replaceAll("-", "")}`;
  const lines = [
    `--${boundary}`,
    "Content-Type: application/json; charset=UTF-8",
    "",
    JSON.stringify(metadata),
    `--${boundary}`,
    `Content-Type: ${type}`,
    "",
    body,
    `--${boundary}--`,
  ];
  return { body: { type: `multipart/related; boundary=${boundary}`, text: lines.join("\r\n") } };
}

const createDoc: Action["run"] = async (api, args) => {
  const title = args.title || "Zundra Document";
  api.progress(`Creating Google Doc "${title}"...`);
  const file = await api.ask(
    "drive",
    `/upload/drive/v3/files?uploadType=multipart&${fileFields}`,
    "Failed to create Google Doc in Google Drive.",
    multipart(
      "doc",
      { name: title, mimeType: appType("document") },
      "text/html; charset=UTF-8",
      documentPage(title, args.content),
    ),
  );
  return created(file, title, {
    kind: "google_doc",
    editor: "document",
    subtitle: "Google Docs · Saved in Google Drive",
    words: "online Google Doc",
  });
};

const createSheet: Action["run"] = async (api, args) => {
  const title = args.title || "Zundra Spreadsheet";
  api.progress(`Creating Google Sheet "${title}"...`);
  const file = await api.ask(
    "drive",
    `/upload/drive/v3/files?uploadType=multipart&${fileFields}`,
    "Failed to create Google Sheet in Google Drive.",
    multipart(
      "sheet",
      { name: title, mimeType: appType("spreadsheet") },
      "text/csv; charset=UTF-8",
      sheetData(args.rows, args.content),
    ),
  );
  return created(file, title, {
    kind: "google_sheet",
    editor: "spreadsheets",
    subtitle: "Google Sheets · Saved in Google Drive",
    words: "online Google Sheet",
  });
};

const createSlides: Action["run"] = async (api, args) => {
  const title = args.title || "Zundra Presentation";
  api.progress(`Creating Google Slides "${title}"...`);
  const file = await api.ask(
    "drive",
    `/drive/v3/files?${fileFields}`,
    "Failed to create Google Slides presentation in Google Drive.",
    { json: { name: title, mimeType: appType("presentation") } },
  );
  // An empty first slide is better than none.
  const isFilled =
    args.content !== "" &&
    (await fillFirstSlide(api, file.id, title, args).then(
      () => true,
      () => false,
    ));
  const { item, words } = created(file, title, {
    kind: "google_slides",
    editor: "presentation",
    subtitle: "Google Slides · Saved in Google Drive",
    words: "online Google Slides presentation",
  });
  const isCut = args.content.length > longestSubtitle;
  const text = isCut ? "only the beginning of your text" : "your text";
  const slide = isFilled ? `It holds the title and ${text}.` : "It is empty.";
  return { item, words: `${words}\nThe presentation has one slide. ${slide}` };
};

/** Characters. */
const longestSubtitle = 1_000;

const insert = (objectId: unknown, text: string) =>
  objectId ? [{ insertText: { objectId, text } }] : [];

async function fillFirstSlide(
  api: WorkspaceApi,
  id: unknown,
  title: string,
  { content }: Arguments,
): Promise<void> {
  const path = `/v1/presentations/${encodeURIComponent(textOf(id))}`;
  const { slides } = await api.ask("slides", path, "");
  const elements = api.records(api.records(slides)[0]?.pageElements);
  const placeholder = (...types: string[]) =>
    elements.find(({ shape }) => {
      const held = isRecord(shape) && isRecord(shape.placeholder) ? shape.placeholder.type : "";
      return types.includes(textOf(held));
    })?.objectId;
  const requests = [
    ...insert(placeholder("CENTERED_TITLE", "TITLE"), title),
    ...insert(placeholder("SUBTITLE"), content.slice(0, longestSubtitle)),
  ];
  if (requests.length > 0) {
    await api.ask("slides", `${path}:batchUpdate`, "", { json: { requests } });
  }
}

function created(
  { id, name, webViewLink }: Record<string, unknown>,
  title: string,
  { kind, editor, subtitle, words }: Record<"kind" | "editor" | "subtitle" | "words", string>,
) {
  const url = textOf(webViewLink) || `https://docs.google.com/${editor}/d/${textOf(id)}/edit`;
  return {
    item: {
      kind,
      id: textOf(id),
      title: textOf(name) || title,
      url,
      subtitle,
      snippet: undefined,
      items: undefined,
    },
    words: `Created ${words} "${title}": ${url}`,
  };
}

const viewer = (id: unknown) => `https://drive.google.com/file/d/${textOf(id)}/view`;

const searchDrive: Action["run"] = async (api, args) => {
  const text = args.query || args.title;
  api.progress(
    text ? `Searching Google Drive for "${text}"...` : "Listing recent Google Drive files...",
  );
  const words = text.replace(/[\\']/g, "\\$&");
  const condition = text ? ` and (name contains '${words}' or fullText contains '${words}')` : "";
  const query = new URLSearchParams({
    q: `trashed = false${condition}`,
    pageSize: "15",
    orderBy: "modifiedTime desc",
    fields: "files(id,name,mimeType,modifiedTime,webViewLink)",
  });
  const path = `/drive/v3/files?${query.toString()}`;
  const { files } = await api.ask("drive", path, "Failed to search Google Drive files.");
  const items = api
    .records(files)
    .filter(({ id, name }) => id && name)
    .map(({ id, name, mimeType, modifiedTime, webViewLink }) => ({
      id: textOf(id),
      title: textOf(name),
      url: textOf(webViewLink) || viewer(id),
      mimeType: textOf(mimeType),
      time: textOf(modifiedTime),
      status: undefined,
    }));
  const lines = items.map(
    ({ id, title, mimeType, url }) => `- ${title} (id: ${id}, ${mimeType}): ${url}`,
  );
  return {
    item: {
      kind: "google_drive",
      id: undefined,
      title: text ? `Google Drive: ${text}` : "Google Drive Files",
      url: driveHome,
      subtitle: `${items.length} file${items.length === 1 ? "" : "s"}`,
      snippet: undefined,
      items,
    },
    words: lines.join("\n") || "No matching Google Drive files found.",
  };
};

const readDrive: Action["run"] = async (api, { fileId, position }) => {
  if (!fileId) {
    throw new WorkspaceError("Drive file_id must be nonempty text within the local size limit.");
  }
  const id = /\/d\/([\w-]+)/.exec(fileId)?.[1] ?? /[?&]id=([\w-]+)/.exec(fileId)?.[1] ?? fileId;
  if (!/^[\w-]{5,128}$/.test(id)) {
    throw new WorkspaceError("Drive file_id must be a valid Google Drive file ID or link.");
  }
  api.progress("Reading Google Drive file...");
  const file = await api.ask(
    "drive",
    `/drive/v3/files/${id}?fields=id,name,mimeType,webViewLink,size`,
    "Failed to access Google Drive file metadata.",
  );
  const mimeType = textOf(file.mimeType);
  const whole = await readContent(api, id, mimeType, Number(file.size ?? 0));
  const { text, next } = textPart(whole, position, api.readingLength);
  const notes = [
    mimeType === appType("spreadsheet") && "[Only the first sheet of this file can be read here.]",
    next !== undefined && `[The file goes on. position=${next} brings the next part.]`,
  ];
  const title = textOf(file.name) || "Google Drive File";
  const url = textOf(file.webViewLink) || viewer(id);
  return {
    item: {
      kind: "google_drive",
      id,
      title,
      url,
      subtitle: `${mimeType || "Google Drive"} · ${text === whole ? "Read" : "Excerpt"}`,
      snippet: text.slice(0, snippetLength),
      items: undefined,
    },
    words: [`# ${title}\nSource: ${url}`, text, ...notes].filter(Boolean).join("\n\n"),
  };
};

const exportTypes: Readonly<Record<string, string>> = {
  [appType("document")]: "text/plain",
  [appType("presentation")]: "text/plain",
  [appType("spreadsheet")]: "text/csv",
};

const readableTypes = /^(?:text\/.+|application\/(?:json|xml|csv|javascript))$/;

async function readContent(
  api: WorkspaceApi,
  id: string,
  mimeType: string,
  size: number,
): Promise<string> {
  const exported = exportTypes[mimeType];
  if (exported) {
    const path = `/drive/v3/files/${id}/export?mimeType=${encodeURIComponent(exported)}`;
    const refusal = "Failed to export Google Workspace document content.";
    return (await api.read("drive", path, refusal)).toString();
  }
  if (!readableTypes.test(mimeType)) {
    const type = mimeType || "unknown";
    throw new WorkspaceError(`Unsupported Drive MIME type for inline reading: ${type}`);
  }
  if (size > largestText) {
    throw new WorkspaceError("Google Drive file exceeds the 4 MB text reading limit.");
  }
  const refusal = "Failed to download Google Drive text file.";
  const text = decodeText(await api.read("drive", `/drive/v3/files/${id}?alt=media`, refusal));
  if (text === undefined) throw new WorkspaceError(refusal);
  return text;
}

const scopes = ["https://www.googleapis.com/auth/drive.file"];

export const driveActions: Readonly<Record<string, Action>> = {
  create_doc: { scopes, run: createDoc },
  create_sheet: { scopes, run: createSheet },
  create_slides: { scopes, run: createSlides },
  drive_search: { scopes, run: searchDrive },
  drive_read: { scopes, run: readDrive },
};
