import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MainProcess } from "../../../tests/doubles/main-process.ts";
import { chatSelectionRule } from "./chat-selection.ts";
import { ComposerWork } from "./composer-work.ts";
import { firstSnapshot } from "./first-snapshot.ts";
import { StoredSettings } from "./settings/stored-settings.ts";
import { createWorkspaceController } from "./workspace-controller.ts";
import { WorkspaceState } from "./workspace-state.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const newState = () => new WorkspaceState(firstSnapshot(undefined, new StoredSettings()));

test("another chat starts without what was open beside the last one, but for what comes with it", () => {
  const state = newState();
  state.addRule(chatSelectionRule);
  const target = { chatId: "a", turnId: "turn" };
  state.commit({ selected: "a", turnTarget: target, shareChatId: "a" });
  expect(state.getSnapshot()).toMatchObject({ turnTarget: target, shareChatId: "a" });
  state.commit({ selected: "a", codeSearchOpen: true });
  expect(state.getSnapshot().turnTarget).toBe(target);
  state.commit({ selected: "b", shareChatId: "b" });
  expect(state.getSnapshot()).toMatchObject({
    turnTarget: null,
    shareChatId: "b",
    codeSearchOpen: false,
  });
});

test("what a rule commits follows as a change of its own, after every rule has seen the first", () => {
  const state = newState();
  const seen: string[] = [];
  state.addRule({
    act: ({ draft }) => {
      if (draft === "a") state.commit({ draft: "b" });
    },
  });
  state.addRule({ act: ({ draft }) => void seen.push(draft) });
  state.subscribe(() => seen.push(`drawn ${state.getSnapshot().draft}`));
  state.commit({ draft: "a" });
  expect(seen).toEqual(["a", "drawn a", "b", "drawn b"]);
});

test("the work of a session that the composer has left doesn't make the next one busy", () => {
  const state = newState();
  const work = new ComposerWork(state);
  const first = work.session;
  state.commit({ busy: true });
  work.enter();
  state.commit({});
  expect([state.getSnapshot().busy, work.isAnySessionBusy]).toEqual([false, true]);
  work.enter(first);
  state.commit({});
  expect(state.getSnapshot().busy).toBe(true);
});

test("the main process hears when the page holds something that a newer page would lose", () => {
  const main = new MainProcess();
  const { ui } = createWorkspaceController(main.pageApi());
  for (const draft of [" ", "D", "Dear", ""]) ui.setUi({ draft });
  expect(main.asked).toEqual([
    { channel: "zundra:ui-activity", args: [true] },
    { channel: "zundra:ui-activity", args: [false] },
  ]);
});

test("a notice of success goes by itself, unless another took its place", () => {
  const { notices, getSnapshot } = createWorkspaceController(undefined);
  const succeed = (message: string) => notices.setNotice(message, false, undefined, "success");
  succeed(" Saved ");
  const { notice } = getSnapshot();
  succeed("Saved");
  expect(getSnapshot().notice).toBe(notice);
  vi.advanceTimersByTime(5000);
  succeed("Copied");
  vi.advanceTimersByTime(5000);
  expect(getSnapshot().notice?.message).toBe("Copied");
  vi.advanceTimersByTime(1000);
  expect(getSnapshot().notice).toBeNull();

  succeed("  ");
  notices.notifyError(new DOMException("", "AbortError"));
  expect(getSnapshot().notice).toBeNull();
});
