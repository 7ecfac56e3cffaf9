import { MediaInputError } from "@zundra/gateway/media-input-error";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type Answer,
  answerJson,
  type LoopbackService,
  startLoopbackService,
} from "../../tests/doubles/loopback-service.ts";
import { CloudWorkspaceTools } from "./workspace-tools.ts";

let service: LoopbackService;
let answer: Answer;

beforeEach(async () => {
  service = await startLoopbackService((request, response) => answer(request, response));
});
afterEach(() => service.close());

const place = "/internal/sandbox/workspace-tools";
const token = "zwt1.secret";
const { signal } = new AbortController();
const open = () => new CloudWorkspaceTools({ url: service.url + place, token }, service.url);

test.each([
  ["a query", (url: string) => ({ url: `${url}${place}?x`, token })],
  ["another path", (url: string) => ({ url: `${url}${place}/`, token })],
  ["a user", (url: string) => ({ url: `${url}${place}`.replace("//", "//ada@"), token })],
  ["another host", () => ({ url: `https://elsewhere.test${place}`, token })],
  ["no address at all", () => ({ url: "", token })],
  ["another token", (url: string) => ({ url: url + place, token: "zdt1.secret" })],
])("a grant with %s is refused before anything is sent", (_what, grant) => {
  const make = () => new CloudWorkspaceTools(grant(service.url), service.url);
  expect(make).toThrow("invalid_cloud_workspace_grant");
});

test("a file is read piece by piece, and every piece from the same state of it", async () => {
  const bytes = Buffer.alloc(1024 * 1024 + 1, "a");
  answer = ({ body }, response) => {
    const { offset, length } = (body as { params: { offset: number; length: number } }).params;
    const data = bytes.subarray(offset, offset + length).toString("base64");
    answerJson(response, { result: { offset, size: bytes.length, version: "1", data } });
  };
  expect((await open().readPath("a.png", signal)).bytes.equals(bytes)).toBe(true);
  const params = service.requests.map(({ body }) => (body as { params: object }).params);
  expect(params).toEqual([
    { path: "a.png", offset: 0, length: 1024 * 1024 },
    { path: "a.png", offset: 1024 * 1024, length: 1024 * 1024, version: "1" },
  ]);

  answer = (_request, response) => void response.end(Buffer.alloc(2 * 1024 * 1024 + 1));
  const tooLong = open().readPath("a.png", signal);
  await expect(tooLong).rejects.toThrow(new MediaInputError("Invalid cloud media frame."));
});

function answerWith(body: object, status?: number): void {
  answer = (_request, response) => answerJson(response, body, status);
}

test("only a clear yes counts", async () => {
  const file = { relPath: "made/a.png", mimeType: "image/png", dataB64: "" };
  const tools = open();
  answerWith({ result: { published: true, relPath: "made/b.png" } });
  await expect(tools.publish(file, signal)).rejects.toThrow("subscription_artifact_upload_failed");
  answerWith({ error: { code: -32601 } });
  expect(await tools.preferences(signal)).toBeUndefined();
  answerWith({ result: [] });
  await expect(tools.preferences(signal)).rejects.toThrow("cloud_tool_preferences_unavailable");
  answerWith({}, 403);
  const call = tools.callBuiltin("schedule_task", {}, signal);
  await expect(call).rejects.toThrow("cloud_workspace_tool_http_403");
});
