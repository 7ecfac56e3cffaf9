import { expect, onTestFinished, test, vi } from "vitest";
import { startGoogleWorkspace } from "../../../../tests/doubles/google-workspace.ts";
import { toolBench } from "../../../../tests/tools/tool-bench.ts";

async function openWorkspace(answers: Record<string, unknown> = {}) {
  const google = await startGoogleWorkspace(answers);
  onTestFinished(() => google.close());
  const { call } = await toolBench({
    workspaceAddress: google.url,
    getGoogleAccessToken: (scopes) => Promise.resolve(scopes[0]?.split("/").at(-1)),
  });
  return { google, run: (args: object) => call("google_workspace", args) };
}

const textOf = (result: { content: unknown[] }) => (result.content[0] as { text: string }).text;

test("a document, a sheet and slides are made, each on the right permission", async () => {
  const file = { id: "file-1", name: "Plan" };
  const { google, run } = await openWorkspace({ "/upload/drive": file, "/drive/v3/files?": file });
  const content = "# Plan\n\nStep <one>\nStep two";
  const doc = await run({ action: "create_doc", title: "Plan", content });
  expect(textOf(doc)).toBe(
    'Created online Google Doc "Plan": https://docs.google.com/document/d/file-1/edit',
  );
  expect(doc.structuredContent).toMatchObject({
    workspaceItem: { kind: "google_doc", id: "file-1" },
  });
  await run({ action: "create_sheet", rows: [["a", 'b"c']] });
  const [first, second] = google.requests.map(({ bytes }) => bytes.toString());
  expect(first).toContain("<h1>Plan</h1>\n<p>Step &lt;one&gt;<br>Step two</p>");
  expect(second).toContain('\r\n"a","b""c"\r\n');
  expect(google.requests[0]?.headers.authorization).toBe("Bearer drive.file");
  // That the first slide stays empty is no failure.
  const slides = await run({ action: "create_slides", content: "x" });
  expect(slides.isError).toBe(false);
  expect(textOf(slides)).toContain("The presentation has one slide. It is empty.");
});

test("mail is drafted, and no line of it comes from an address", async () => {
  const { google, run } = await openWorkspace({ "/gmail": { id: "draft-1" } });
  const draft = await run({ action: "gmail_draft", subject: "Grüße", content: "Hello" });
  expect(draft.structuredContent).toMatchObject({ workspaceItem: { subtitle: "Gmail Draft" } });
  const { message } = google.requests[0]!.body as { message: { raw: string } };
  expect(Buffer.from(message.raw, "base64url").toString()).toBe(
    'Subject: =?UTF-8?B?R3LDvMOfZQ==?=\r\nContent-Type: text/plain; charset="UTF-8"\r\n\r\nHello',
  );
  for (const to of ["a@b.example\r\nBcc: c@d.example", "a@b.example\u2028Bcc: c"]) {
    expect((await run({ action: "gmail_draft", to })).isError).toBe(true);
  }
  expect(google.requests).toHaveLength(1);
});

test.each([
  [
    "https://docs.google.com/document/d/abc123XYZ/edit",
    "# Notes\nSource: https://x.example\n\nWords",
  ],
  ["abc", "Drive file_id must be a valid Google Drive file ID or link."],
  ["unknown-file", "Failed to access Google Drive file metadata."],
])("reading %s from Drive", async (file_id, expected) => {
  const type = "application/vnd.google-apps.document";
  const { run } = await openWorkspace({
    "/drive/v3/files/abc123XYZ/export": "Words",
    "/drive/v3/files/abc123XYZ?": {
      name: "Notes",
      mimeType: type,
      webViewLink: "https://x.example",
    },
  });
  expect(textOf(await run({ action: "drive_read", file_id }))).toBe(expected);
});

test("lists, and searches in which nothing of the query is a command", async () => {
  const { google, run } = await openWorkspace({
    "/drive/v3/files?": { files: [] },
    "/calendar": { items: [{ start: { date: "2027-01-01" } }] },
    "/tasks": { items: [{ title: "Feed the birds" }, { title: "Rest", status: "completed" }, {}] },
  });
  await run({ action: "drive_search", query: "it's \\" });
  expect(new URL(google.requests[0]!.path, google.url).searchParams.get("q")).toBe(
    "trashed = false and (name contains 'it\\'s \\\\' or fullText contains 'it\\'s \\\\')",
  );
  expect(textOf(await run({ action: "calendar_list" }))).toBe("- Untitled event (2027-01-01)");
  expect(textOf(await run({ action: "tasks_list" }))).toBe("- Feed the birds\n- Rest (completed)");
});

/** Makes an event where the clocks are those of Berlin. */
async function createEvent(times: object) {
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { google, run } = await openWorkspace({ "/calendar": { id: "event-1" } });
  const result = await run({ action: "calendar_create", ...times });
  return { result, event: google.requests[0]?.body };
}

test.each<[object, object]>([
  [
    { start_time: "2027-03-01T09:00" },
    {
      start: { dateTime: "2027-03-01T09:00:00+01:00" },
      end: { dateTime: "2027-03-01T10:00:00+01:00" },
    },
  ],
  [
    { start_time: "2027-03-01T09:00:00Z", end_time: "2027-03-01 12:30" },
    { end: { dateTime: "2027-03-01T12:30:00+01:00" } },
  ],
  [
    { start_time: "2027-03-27", end_time: "2027-03-28" },
    { start: { date: "2027-03-27" }, end: { date: "2027-03-29" } },
  ],
  [{}, {}],
])("an event with %j is one that Google takes", async (times, expected) => {
  const { result, event } = await createEvent(times);
  expect(result).toMatchObject({ isError: false });
  expect(event).toMatchObject(expected);
});

test.each([
  [{ start_time: "tomorrow 9am" }, "Give times as in"],
  [{ start_time: "2027-02-30T09:00" }, "Give times as in"],
  [{ start_time: "2027-03-02T09:00", end_time: "2027-03-01T09:00" }, "must end after it begins"],
])("an event with %j is refused, and Google isn't asked", async (times, words) => {
  const { result, event } = await createEvent(times);
  expect(result).toMatchObject({ isError: true });
  expect(textOf(result)).toContain(words);
  expect(event).toBeUndefined();
});

test("events are listed as far as they were asked for", async () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { google, run } = await openWorkspace({ "/calendar": { items: [], nextPageToken: "2" } });
  const times = { start_time: "2027-06-01", end_time: "2027-06-01" };
  const result = await run({ action: "calendar_list", ...times, query: "dentist" });
  expect(textOf(result)).toContain("There are more.");
  const asked = new URL(google.requests[0]!.path, google.url).searchParams;
  expect(Object.fromEntries(asked)).toMatchObject({
    timeMin: "2027-05-31T22:00:00.000Z",
    timeMax: "2027-06-01T22:00:00.000Z",
    q: "dentist",
  });
});
