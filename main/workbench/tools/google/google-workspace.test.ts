import { expect, onTestFinished, test } from "vitest";
import { answerJson, startLoopbackService } from "../../../../tests/doubles/loopback-service.ts";
import { toolBench } from "../../../../tests/tools/tool-bench.ts";

/** Google's services for one account. */
async function openWorkspace(answers: Record<string, unknown> = {}) {
  const google = await startLoopbackService(({ path }, response) => {
    const known = Object.entries(answers).find(([start]) => path.startsWith(start))?.[1];
    if (known === undefined) answerJson(response, { error: "secret" }, 500);
    else if (typeof known === "string") response.end(known);
    else answerJson(response, known);
  });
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
    "/tasks": { items: [{ title: "Feed the birds" }, {}] },
  });
  await run({ action: "drive_search", query: "it's \\" });
  expect(new URL(google.requests[0]!.path, google.url).searchParams.get("q")).toBe(
    "trashed = false and (name contains 'it\\'s \\\\' or fullText contains 'it\\'s \\\\')",
  );
  expect(textOf(await run({ action: "calendar_list" }))).toBe("- Untitled event (2027-01-01)");
  expect(textOf(await run({ action: "tasks_list" }))).toBe("- Feed the birds");
});
