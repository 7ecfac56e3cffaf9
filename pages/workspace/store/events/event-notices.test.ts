import { afterEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

afterEach(() => vi.unstubAllGlobals());

test("what an agent says of its failure stands in one place: the turn, once that has failed", async () => {
  const { program, store } = await openPageStore();
  const { id: chatId } = program.chats.add({ title: "Tides" });
  await store.chats.selectChat(chatId);
  const notice = () => store.getSnapshot().notice;
  const tell = async () => {
    const news = { title: "No quota", description: "Until noon", category: "quota" } as const;
    program.tell({ type: "agent-notice", chatId, severity: "error", ...news });
    await settled();
  };
  program.chats.send(chatId, { text: "How high?" });
  await tell();
  expect(notice()).toMatchObject({
    message: "No quota · Until noon",
    error: true,
    action: { section: "custom-api-key" },
  });
  program.chats.end(chatId, "failed", "No quota");
  await settled();
  expect(notice()).toBeNull();
  await tell();
  expect(notice()).toBeNull();
});
