import { createHash } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Account } from "./accounts/account.ts";
import { message, PlainBridge, PlainClient, summary } from "./plain-client.ts";
import { startWorkspaceService, type WorkspaceService } from "./workspace-service.ts";

let service: WorkspaceService;
let ada: Account;
let client: PlainClient;
/** A device that is there, and has another copy of the project. */
let lamp: PlainBridge;
const desk = crypto.randomUUID();
const folder = `ws_${crypto.randomUUID()}`;
const foreignFolder = `ws_${crypto.randomUUID()}`;
const image = crypto.randomUUID();
const hash = (text: string) => createHash("sha256").update(text).digest("hex");

beforeAll(async () => {
  service = await startWorkspaceService({
    verifyIdToken: async (token) => {
      if (token === "forged") throw new Error("forged");
      return { uid: token };
    },
  });
  client = new PlainClient(service, "ada");
  ada = service.account("ada");
  const eve = service.account("eve");
  eve.chats.add({ id: "foreign" });
  eve.billingSource = null;
  eve.projects.github.connected = true;
  await new PlainBridge(new PlainClient(service, "eve")).provision({ id: foreignFolder });
  for (const id of ["idle", "busy", "waiting", "full"]) ada.chats.add({ id });
  ada.chats.add({ id: "desk", storageMode: "local", targetDeviceId: desk });
  ada.chats.add({ id: "nowhere", storageMode: "local" });
  for (const id of ["busy", "waiting"])
    ada.chats.send(id, { text: "Go", clientMessageId: `${id}-1` });
  ada.chats.ask("waiting", "item/tool/requestUserInput");
  ada.chats.get("idle").conflict = { files: [], branchRevision: "b", headRevision: "h" };
  ada.unqualified.add("gemini-0");
  ada.projects.add({ id: "project", name: "Harbour" });
  ada.chats.add({ id: "member", projectId: "project", workspaceId: folder, targetDeviceId: desk });
  ada.chats.add({ id: "deaf", agent: "codex" });
  ada.chats.send("deaf", { text: "Go" });
  ada.unsteerable.add("codex");
  lamp = new PlainBridge(client);
  await lamp.connect("ada");
  await lamp.provision({ projectId: "project", headCommit: "b" });
  const copy = { id: folder, deviceId: desk, projectId: "project", headCommit: "a" };
  await lamp.provision(copy);
  ada.assistants.add({ slug: "quay", name: "Quay" });
  ada.assistants.chief();
});
afterAll(() => service.close());

const chief = `bot_${hash("ada\nbuiltin-chief-v1").slice(0, 32)}`;
const turn = (changes: object = {}) => ({ ...message("Hello"), clientMessageId: "m1", ...changes });
const asEve = { Authorization: "Bearer eve" };
const m1 = { "Idempotency-Key": "m1" };
const steering = { text: "More", attachmentIds: [], clientMessageId: "s1" };
const file = { id: image, name: "a.png", mimeType: "image/png", size: 5, sha256: hash("hello") };
const unqualified = turn({ selection: { ...message("").selection, model: "gemini-0" } });
const draft = (id: string) => ({ id, key: "k", entry: null });

const manifest = (workspaceId: string) => {
  return { formatVersion: 3, workspaceId, baseRevision: null, entries: [] };
};
const context = {
  id: `context-local:${image}`,
  name: "a.png",
  kind: "image",
  size: 5,
  path: `zundra-local-context:${image}`,
};

const share = (changes: object) => {
  return { chatKey: "k", title: "", createdAt: "", kind: "c", turns: [], assets: [], ...changes };
};
const largeAsset = () => {
  const facts = { id: "a".repeat(32), turnId: "t", itemId: "i", source: "uploaded", name: "a" };
  const contentBase64 = "A".repeat(23 * 2 ** 20);
  return { ...facts, mime: "text/plain", interactive: false, contentBase64 };
};

/** A body that is a function is made when the service is there. */
type Row = [refusal: string, line: string, body?: unknown, headers?: Record<string, string>];

/** What is answered with 400 `invalid_request` breaks a rule; all else may happen to an honest client. */
const rows: Row[] = [
  ["400 invalid_request", "GET /v1/unknown"],
  ["400 invalid_request", "GET /v1/sessions?page=2"],
  ["400 invalid_request", "GET /v1/sessions", undefined, { Origin: "https://app.zundra.invalid" }],
  ["401 unauthenticated", "GET /v1/sessions", undefined, { Authorization: "Bearer forged" }],
  ["413 request_too_large", "PATCH /v1/workspace/settings", () => ({ a: "a".repeat(2 ** 25) })],
  ["400 invalid_cursor", "GET /v1/sessions?cursor=abc"],

  ["400 invalid_request", "PUT /v1/sessions/new", summary("new")],
  ["400 invalid_request", "PUT /v1/sessions/new", summary("old"), { "Idempotency-Key": "new" }],
  ["400 invalid_request", "PATCH /v1/sessions/idle", { tittle: "Harbour" }],
  ["400 invalid_request", "PATCH /v1/sessions/idle", { constructor: "Harbour" }],
  ["400 invalid_request", "PATCH /v1/sessions/idle", { pinned: true }, { "Content-Type": "text" }],
  [
    "400 invalid_request",
    "PATCH /v1/sessions/idle",
    { pinned: true },
    { "Content-Encoding": "gzip" },
  ],
  ["404 session_not_found", "GET /v1/sessions/foreign"],
  ["404 session_not_found", "GET /v1/sessions/foreign/goal"],
  ["404 session_not_found", "GET /v1/sessions/foreign/wake-queue"],
  ["404 session_not_found", "DELETE /v1/sessions/gone"],

  ["400 invalid_request", "POST /v1/sessions/idle/turns", turn()],
  ["400 invalid_request", "POST /v1/sessions/idle/turns", turn({ text: " " }), m1],
  [
    "400 attachment_not_found",
    "POST /v1/sessions/idle/turns",
    turn({ attachmentIds: [image] }),
    m1,
  ],
  ["409 session_busy", "POST /v1/sessions/busy/turns", turn(), m1],
  ["409 engine_not_qualified", "POST /v1/sessions/idle/turns", unqualified, m1],
  [
    "409 subscription_device_offline",
    "POST /v1/sessions/idle/turns",
    turn({ sourceConstraint: "google-subscription" }),
    m1,
  ],
  [
    "409 native_account_device_offline",
    "POST /v1/sessions/idle/turns",
    turn({ sourceConstraint: "native-account" }),
    m1,
  ],
  [
    "402 billing_source_unavailable",
    "POST /v1/sessions/foreign/turns",
    turn(),
    { ...m1, ...asEve },
  ],
  ["409 device_offline", "POST /v1/sessions/desk/turns", turn(), m1],
  [
    "409 source_device_required",
    "POST /v1/sessions/idle/turns",
    turn({ localAttachments: [context] }),
    m1,
  ],
  ["409 local_workspace_requires_device", "POST /v1/sessions/nowhere/turns", turn(), m1],

  ["404 turn_not_found", "PATCH /v1/sessions/idle", { turnPin: { turnId: "t", pinned: true } }],
  ["404 goal_not_found", "POST /v1/sessions/idle/goal", { action: "pause" }],
  ["409 interrupt_turn_changed", "POST /v1/sessions/busy/interrupt", { expectedTurnId: "other" }],
  ["409 steering_turn_changed", "POST /v1/sessions/idle/steer", steering],
  ["409 steering_approval_pending", "POST /v1/sessions/waiting/steer", steering],
  [
    "409 steering_text_only",
    "POST /v1/sessions/busy/steer",
    { ...steering, attachmentIds: [image] },
  ],
  [
    "409 steering_changed",
    "POST /v1/sessions/busy/steer",
    { ...steering, clientMessageId: "busy-1" },
  ],
  ["409 steering_unavailable", "POST /v1/sessions/deaf/steer", steering],
  ["409 session_busy", "POST /v1/sessions/busy/actions", { action: "fork" }],
  ["409 request_closed", "POST /v1/requests/none/answer", { answer: { decision: "accept" } }],
  [
    "409 revision_conflict",
    "POST /v1/sessions/idle/workspace-conflict",
    { choice: "project", branchRevision: "b", headRevision: "older" },
  ],
  [
    "409 replica_selection_required",
    "POST /v1/sessions/member/replica",
    { workspaceId: "ws_none", deviceId: desk },
  ],
  [
    "409 replica_not_available",
    "POST /v1/sessions/member/replica",
    { workspaceId: folder, deviceId: desk },
  ],
  [
    "409 replica_head_mismatch",
    "POST /v1/sessions/member/replica",
    () => ({ workspaceId: lamp.workspaceId, deviceId: lamp.deviceId }),
  ],
  [
    "410 session_cold",
    "POST /v1/sessions/idle/preview",
    { port: 3000, path: "/", canvasVersion: 2 },
  ],
  [
    "409 queue_limit",
    "POST /v1/sessions/busy/queue",
    { action: "add", submission: turn({ text: "x".repeat(200_001) }), attachments: [] },
  ],

  [
    "404 attachment_not_found",
    "POST /v1/sessions/idle/attachments",
    { action: "commit", id: image },
  ],
  [
    "400 invalid_request",
    "POST /v1/sessions/idle/attachments",
    { action: "plan", file: { ...file, size: 0 } },
  ],
  [
    "409 device_offline",
    "POST /v1/sessions/desk/attachments",
    { action: "relay", transfer: { transferId: "t", operation: "begin" } },
  ],

  [
    "400 invalid_request",
    "PATCH /v1/workspace/drafts",
    { origin: "a", operations: [draft("short")] },
  ],
  [
    "413 draft_request_too_large",
    "PATCH /v1/workspace/drafts",
    { origin: "a", operations: Array.from({ length: 101 }, (_, index) => draft(hash(`${index}`))) },
  ],
  ["404 project_not_found", "PATCH /v1/projects/none", { name: "Quay" }],
  ["409 session_changed", "DELETE /v1/projects/project", { chatIds: [] }],
  ["400 invalid_github_repository", "POST /v1/projects", { kind: "remote-git", remoteUrl: "x" }],
  [
    "409 github_connection_required",
    "POST /v1/projects",
    { kind: "remote-git", remoteUrl: "https://github.com/ada/harbour" },
  ],
  [
    "409 github_repository_installation_required",
    "POST /v1/projects",
    { kind: "remote-git", remoteUrl: "https://github.com/ada/harbour" },
    asEve,
  ],

  ["404 workspace_not_found", `GET /v1/workspaces/${foreignFolder}/manifest`],
  ["400 invalid_request", `POST /v1/workspaces/${folder}/manifest`, manifest(folder)],
  [
    "400 invalid_request",
    `POST /v1/workspaces/${folder}/sync-mode`,
    { storageMode: "cloud", revision: "rev_1" },
  ],
  ["404 file_key_not_found", `GET /v1/workspaces/${folder}/file-keys/none`],
  ["401 unauthenticated", "GET /internal/sandbox/workspace-tools"],
  ["404 bot_not_found", `GET /v1/bots/bot_${"0".repeat(32)}`],
  ["404 avatar_not_found", `GET /v1/bots/${chief}/contact/avatar`],
  [
    "413 avatar_too_large",
    `PUT /v1/bots/${chief}/contact/avatar`,
    () => ({ data: "A".repeat(6 * 2 ** 20) }),
  ],
  ["409 bot_slug_taken", "POST /v1/bots", { slug: "quay" }, m1],
  ["400 choose_one_artifact", "POST /v1/sessions/idle/shares", { kind: "a" }, m1],
  [
    "413 share_transcript_too_large",
    "POST /v1/shares",
    () => share({ turns: [{ id: "t", text: "x".repeat(2 ** 22) }] }),
    m1,
  ],
  ["413 share_asset_limit", "POST /v1/shares", () => share({ assets: [largeAsset()] }), m1],

  ["400 invalid_request", "POST /v1/workspace/billing/checkout", { sku: "credits_100" }],
  ["404 share_not_found", "POST /v1/shares/none/fork", { ticket: "" }],
  [
    "403 pair_proof_invalid",
    "POST /v1/workspace/google-subscription/poll",
    { proof: "a".repeat(43), device: desk, email: "ada@example.org" },
  ],
  [
    "403 pair_code_invalid",
    "POST /v1/workspace/google-subscription/pair",
    { code: "guess", device: desk, email: "ada@example.org" },
  ],
];

test.for(rows)("%s: %s", async ([refusal, line, body, headers]) => {
  const sent: unknown = typeof body === "function" ? body() : body;
  const { status, data } = await client.ask(line, sent, headers);
  expect(`${status} ${data?.error?.code}`).toBe(refusal);
  expect(service.takeFaults()).toHaveLength(refusal === "400 invalid_request" ? 1 : 0);
});

test("whoever breaks a rule fails the test, also when their client says nothing of it", async () => {
  const own = await startWorkspaceService({ verifyIdToken: async (uid) => ({ uid }) });
  await new PlainClient(own, "ada").ask("POST /v1/sessions");
  const socket = await new PlainClient(own, "ada").open("stream");
  await socket.next("session.authenticated");
  socket.send({ type: "session.guess" });
  // Also one that comes right before the end.
  await expect(own.close()).rejects.toThrow(
    /POST \/v1\/sessions: the service has no such request\n.*session\.guess/,
  );
});

test("the same key is the same request, and no other one", async () => {
  const key = { "Idempotency-Key": "once" };
  const once = turn({ clientMessageId: "once" });
  const place = "POST /v1/sessions/full/turns";
  expect((await client.ask(place, once, key)).status).toBe(200);
  ada.chats.end("full");
  // The chat is told as it is by now.
  expect((await client.ask(place, once, key)).data.chat.status).toBe("idle");
  const { data } = await client.ask(place, { ...once, text: "Another" }, key);
  expect(data.error.code).toBe("idempotency_key_reused");
});

const stream = { type: "session.subscribe", chatId: "idle", afterSeq: 0 };

test("a page's socket wants a good ticket first, and then nothing that it doesn't know", async () => {
  const used = await client.open("stream");
  await used.next("session.authenticated");
  used.send({ ...stream, chatId: "foreign" });
  expect(await used.next("session.error")).toMatchObject({ code: "not_found" });
  used.send({ ...stream, since: 0 });
  expect(await used.closed).toBe(1008);
  expect(service.takeFaults()).toHaveLength(1);
  const guessed = await client.open("stream", "guess");
  expect(await guessed.closed).toBe(4003);
  expect(service.takeFaults()).toHaveLength(1);
  const hasty = await client.open("stream", null);
  hasty.send(stream);
  expect(await hasty.closed).toBe(1008);
  expect(service.takeFaults()).toHaveLength(1);
});
