import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type Answer,
  type LoopbackService,
  startLoopbackService,
} from "../../../tests/doubles/loopback-service.ts";
import { localReferences } from "./turn-media.ts";
import { DesktopTurnProxy } from "./turn-proxy.ts";

let root: string;
let service: LoopbackService;
let answer: Answer;
let proxy: DesktopTurnProxy;

beforeEach(async () => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "turn-proxy-")));
  service = await startLoopbackService((request, response) => answer(request, response));
  proxy = new DesktopTurnProxy(root, service.url);
  await proxy.start();
});
afterEach(async () => {
  await proxy.close();
  await service.close();
  rmSync(root, { recursive: true });
});

const { signal } = new AbortController();
const bind = (changes = {}, ended = signal) => {
  const grant = { url: `${service.url}/internal/desktop/turn`, token: "zdt1.secret", ...changes };
  proxy.bind({ proxy: grant }, root, ended);
};
const sent = (index = 0) => JSON.parse(gunzipSync(service.requests[index]!.bytes).toString());
const ask = (query: string, headers = {}) =>
  fetch(`${proxy.baseUrl}/v1beta/models/m:generateContent${query}`, {
    method: "POST",
    body: "{}",
    headers,
  });

test("a model's answer is passed on as it comes, and the cloud never sees this computer's token", async () => {
  bind();
  answer = (_request, response) => {
    response.writeHead(429, { "Content-Type": "text/event-stream" });
    response.write("data: 1\n");
    response.end("data: 2\n");
  };
  const response = await ask(`?key=${proxy.token}&alt=sse`);
  expect([response.status, await response.text()]).toEqual([429, "data: 1\ndata: 2\n"]);
  const path = "/v1beta/models/m:generateContent?alt=sse";
  const input = { path, method: "POST", body: Buffer.from("{}").toString("base64") };
  expect(sent()).toEqual({ operation: "model", input });
  expect(service.requests[0]!.headers.authorization).toBe("Bearer zdt1.secret");
});

test.each([
  ["a wrong token", true, () => ask(`?key=${proxy.token.slice(1)}`)],
  [
    "an empty key before the right token",
    true,
    () => ask("", { "x-goog-api-key": "", authorization: `Bearer ${proxy.token}` }),
  ],
  ["no turn", false, () => ask(`?key=${proxy.token}`)],
])("nothing is asked of the cloud with %s", async (_what, isBound, question) => {
  if (isBound) bind();
  const response = await question();
  const error = { code: "desktop_turn_proxy_failed" };
  expect([response.status, await response.json()]).toEqual([502, { error }]);
  expect(service.requests).toEqual([]);
});

test("a turn is bound alone, and only with a grant of the service's own", () => {
  const url = `${service.url}/internal/desktop/turn`;
  expect(() => bind({ url: `${url}#x` })).toThrow("invalid_desktop_turn_grant");
  expect(() => bind({ token: "zwt1.x" })).toThrow("invalid_desktop_turn_grant");
  bind();
  expect(() => bind()).toThrow("desktop_turn_busy");
});

test("the cloud reads the files that a tool needs, and what it makes is saved here", async () => {
  bind();
  const picture = join(root, "picture.png");
  writeFileSync(picture, "pixels");
  const name = ".zundra-artifacts/new.png";
  const made = { relPath: name, dataB64: Buffer.from("more").toString("base64") };
  answer = (_request, response) => {
    response.write('{"progress":"Half"}\n');
    const text = JSON.stringify({ path: name });
    response.end(JSON.stringify({ result: { text, path: name, artifacts: [made] } }));
  };
  const progress: unknown[] = [];
  const order = {
    owner: { chatId: "c", turnId: "t", validateReference: (path: string) => join(root, path) },
    name: "edit_image",
    args: { path: "picture.png", batch: [{ path: "picture.png" }] },
    requestId: "r",
    signal,
    onProgress: (news: unknown) => void progress.push(news),
  };
  const result = (await proxy.tool(order)) as { text: string; path: string };
  expect(progress).toEqual(["Half"]);
  expect(readFileSync(result.path, "utf8")).toBe("more");
  expect(result).toEqual({ path: result.path, text: JSON.stringify({ path: result.path }) });
  // Nothing is ever written over.
  await expect(proxy.tool(order)).rejects.toThrow("EEXIST");

  const file = sent().arguments._inlineFiles["picture.png"];
  expect(file).toMatchObject({ name: "picture.png", size: 6 });
  const range = { offset: 2, length: 3 };
  const data = Buffer.from("xel").toString("base64");
  expect(await proxy.read(file.workspacePath, range)).toMatchObject({ size: 6, data });
  await proxy.unbind();
  await expect(proxy.read(file.workspacePath, range)).rejects.toThrow("scope");
});

test("files of this computer are found wherever a tool's arguments name them", () => {
  const batch = [{ arguments: { paths: ["b", 1] } }, { reference_paths: ["c"] }];
  expect(localReferences({ path: "a", url: "HTTPS://x.test", tasks: [{ batch }] })).toEqual([
    "a",
    "b",
    "c",
  ]);
});
