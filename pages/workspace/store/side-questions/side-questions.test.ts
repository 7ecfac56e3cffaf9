import { expect, test } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

async function openWithChat() {
  const opened = await openPageStore();
  const { main, program, store } = opened;
  const { id: chatId } = program.chats.add({ title: "Tides" });
  await store.chats.selectChat(chatId);
  const answers: ((text?: string) => void)[] = [];
  main.answer({
    "chats:cancel-side-question": () => undefined,
    "chats:side-question": () =>
      new Promise((resolve, reject) =>
        answers.push((text) =>
          text === undefined
            ? reject(new Error("ENOTFOUND"))
            : resolve({ text, billingSource: "google-api", model: "gemini", title: "Short title" }),
        ),
      ),
  });
  const hear = (event: object) => main.tell("chats:side-question-event", event as never);
  const asked = () => store.getSnapshot().sideQuestion;
  return { ...opened, chatId, answers, hear, asked };
}

test("an answer grows beside the chat, and the next question goes on from it", async () => {
  const { main, store, chatId, answers, hear, asked } = await openWithChat();
  store.composer.setDraft("Why?");
  expect(await store.sideQuestions.askSideQuestion("Why?")).toBe(true);
  expect(store.getSnapshot()).toMatchObject({
    draft: "",
    canvasOpen: true,
    sideQuestionPosition: { index: 0, count: 1 },
    canvasItem: { kind: "side-question", sideQuestionId: "1" },
  });
  await hear({ chatId, type: "delta", delta: "Be" });
  await hear({ chatId, type: "delta", delta: "cause" });
  await hear({ chatId, type: "title", title: "Reasons" });
  expect(asked()).toMatchObject({ text: "Because", running: true });
  expect(store.getSnapshot().canvasItem?.title).toBe("Reasons");
  const followUp = { followUp: true, sideQuestionId: "1" };
  expect(await store.sideQuestions.askSideQuestion("And?", followUp)).toBe(false);

  answers[0]?.("Because of the moon");
  await settled();
  expect(asked()?.messages.map(({ text }) => text)).toEqual(["Why?", "Because of the moon"]);
  await store.sideQuestions.askSideQuestion("And?", followUp);
  const { args } = main.asked.findLast(({ channel }) => channel === "chats:side-question")!;
  expect(args.slice(1)).toEqual([
    "And?",
    [
      { role: "user", text: "Why?" },
      { role: "assistant", text: "Because of the moon" },
    ],
    "1",
  ]);
});

test("what had come of a failed answer stays, and a closed question takes no late one", async () => {
  const { main, store, chatId, answers, hear, asked } = await openWithChat();
  await store.sideQuestions.askSideQuestion("Why?");
  await hear({ chatId, sideQuestionId: "1", type: "delta", delta: "Bec" });
  answers[0]?.();
  await settled();
  expect(asked()).toMatchObject({ running: false, error: expect.any(String) });
  expect(asked()?.messages.at(-1)).toMatchObject({ text: "Bec", error: expect.any(String) });

  await store.sideQuestions.askSideQuestion("How?");
  store.sideQuestions.closeSideQuestion();
  expect(main.howOften("chats:cancel-side-question")).toBe(1);
  answers[1]?.("So");
  await settled();
  expect(Object.keys(store.getSnapshot().sideQuestions)).toEqual(["1"]);
});

test("the questions of a chat are gone through, and one can become a message", async () => {
  const { store, answers, asked } = await openWithChat();
  for (const text of ["One?", "Two?"]) await store.sideQuestions.askSideQuestion(text);
  for (const answer of answers) answer("Yes");
  await settled();
  store.sideQuestions.showSideQuestion(-1);
  expect(asked()?.question).toBe("One?");
  store.sideQuestions.showSideQuestion(-1);
  expect(store.getSnapshot().sideQuestionPosition).toEqual({ index: 0, count: 2 });
  store.composer.setDraft("Listen:");
  store.sideQuestions.promoteSideQuestionToChat();
  expect(store.getSnapshot().draft).toBe("Listen:\n\nlocal.side.followUp\n\nQ: One?\n\nA: Yes\n\n");
  expect([asked()?.question, store.sideQuestions.findSideQuestion("1")]).toEqual([
    "Two?",
    undefined,
  ]);
});

test("a new side chat has one empty tab, which its first question takes", async () => {
  const { store } = await openWithChat();
  store.sideQuestions.startNewSideChat();
  store.sideQuestions.startNewSideChat();
  const { canvasTabs, canvasItem } = store.getSnapshot();
  expect(canvasTabs).toHaveLength(1);
  store.composer.setDraft("half a thought");
  await store.sideQuestions.askSideQuestion("Why?", { draftTabId: canvasItem?.id ?? "" });
  expect(store.getSnapshot()).toMatchObject({
    draft: "half a thought",
    canvasTabs: [{ kind: "side-question", title: "Why" }],
  });
});
