import { expect, test } from "vitest";
import { buildPageApi, cloudWindowArgument, draftNotSaved } from "./build-page-api.ts";
import type { PageLine } from "./page-line.ts";
import { pageMembers } from "./page-members.ts";
import type { PageApi } from "./types.ts";

const facts = { arguments: [], platform: "linux" };

const cloudService = {
  origin: "https://api.zundra.test",
  streamOrigin: "https://stream.zundra.test",
  blobHostSuffix: ".blobs.zundra.test",
  previewOrigin: "https://preview.zundra.test",
  previewSandboxOrigin: "https://preview-sandbox.zundra.test",
  calendarHost: "api.zundra.test",
};

/** A page's object, what it sent, and a way to send it events. */
function page(line: Partial<PageLine> = {}, hasCloud = true) {
  const sent: unknown[][] = [];
  const listeners = new Set<{ channel: string; listener: (...payload: unknown[]) => void }>();
  const send = (channel: string, args: readonly unknown[]) => void sent.push([channel, ...args]);
  const zundra = buildPageApi(
    {
      call: async (channel, args) => send(channel, args),
      post: send,
      callBlocking: send,
      subscribe(channel, listener) {
        const entry = { channel, listener };
        listeners.add(entry);
        return () => void listeners.delete(entry);
      },
      pathForFile: () => "",
      ...facts,
      ...line,
    },
    pageMembers({ cloudService: hasCloud ? cloudService : undefined }),
  );
  const emit = (channel: string, ...payload: unknown[]) => {
    for (const entry of listeners) if (entry.channel === channel) entry.listener(...payload);
  };
  return { zundra, sent, emit };
}

const share = { id: "ab", kind: "c", url: "https://zundra.invalid/ab" } as const;

test.each<[string, (zundra: PageApi) => unknown, unknown[]]>([
  ["four arguments", (z) => z.chats.send("c", "hi", [], null), ["chats:send", "c", "hi", [], null]],
  [
    "a fifth one, even if empty",
    (z) => z.chats.send("c", "hi", [], null, {}),
    ["chats:send", "c", "hi", [], null, {}],
  ],
  ["no items", (z) => z.chats.attach("c", undefined), ["chats:attach", "c"]],
  ["an empty list of items", (z) => z.chats.attach("c", []), ["chats:attach", "c", []]],
  [
    "an empty image id as none",
    (z) => z.chats.image("c", "a.png", ""),
    ["chats:image", "c", "a.png"],
  ],
  [
    "of a share its id alone",
    (z) => z.shares.publish("c", { kind: "c" }, share),
    ["chats:share-publish", "c", { kind: "c" }, "ab"],
  ],
  [
    "no share",
    (z) => z.shares.publish("c", { kind: "c" }),
    ["chats:share-publish", "c", { kind: "c" }],
  ],
  [
    "the assistant flag",
    (z) => z.workspaceCloud?.openAssistant("u", "bot"),
    ["zundra:workspace-window", "u", "bot", true],
  ],
])("sends %s", (_, act, expected) => {
  const { zundra, sent } = page();
  act(zundra);
  expect(sent).toEqual([expected]);
});

test("every subscription is a listener of its own and hears the payload alone", () => {
  const { zundra, emit } = page();
  const heard: unknown[][] = [];
  const listener = (...payload: unknown[]) => void heard.push(payload);
  const remove = zundra.chats.onEvent(listener);
  zundra.chats.onEvent(listener);
  zundra.app.onSettings(listener);

  emit("workbench:event", { type: "key-updated" }, "more");
  remove();
  emit("workbench:event", { type: "usage-updated" });
  emit("app:settings", "payload");

  const [first, second] = [{ type: "key-updated" }, { type: "usage-updated" }];
  expect(heard).toEqual([[first], [first], [second], []]);
});

const fail = () => {
  throw new Error("gone");
};

test("what must never fail answers in place of failing", async () => {
  const { zundra } = page({ call: async () => fail(), callBlocking: fail, pathForFile: fail });
  const unsaved = zundra.drafts.save({ currentKey: "", keys: [], changed: [] });
  await expect(unsaved).resolves.toEqual({ saved: false, error: draftNotSaved });
  expect(zundra.chats.hasClipboardImage()).toBe(false);
  expect(zundra.chats.pathForFile({ path: "/tmp/a" })).toBe("/tmp/a");
  expect(zundra.chats.pathForFile({})).toBe("");
  await expect(zundra.googleAccount.prewarm()).resolves.toBeUndefined();
  await expect(zundra.chats.list()).rejects.toThrow("gone");
});

test.each([
  ["linux", false],
  ["darwin", true],
  ["win32", false],
])("on %s the page finds the notices' settings: %s", (platform, isThere) => {
  expect("openSettings" in page({ platform }).zundra.notifications).toBe(isThere);
});

test("the cloud group is there only with a cloud service, and knows it and its window", () => {
  expect(page({}, false).zundra).not.toHaveProperty("workspaceCloud");
  expect(page().zundra.workspaceCloud).toMatchObject({ service: cloudService, cloudWindow: false });
  expect(page({ arguments: [cloudWindowArgument] }).zundra.workspaceCloud?.cloudWindow).toBe(true);
});

test("what nobody answers yet isn't there, and neither is a group without anything to ask", () => {
  const missing = ["chats:send", "drafts:save", "account:connect", "account:cancel"] as const;
  const line = { call: async () => {}, post: () => {}, callBlocking: () => {}, ...facts };
  const { account, chats, drafts } = buildPageApi(
    { ...line, subscribe: () => () => {}, pathForFile: () => "" },
    pageMembers({ missing }),
  );
  expect(["send" in chats, "save" in drafts, account]).toEqual([false, false, undefined]);
  expect(["get" in chats, "pathForFile" in chats, "load" in drafts]).toEqual([true, true, true]);
});
