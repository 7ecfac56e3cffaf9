import type { BrowserHandover, HandoverDecision } from "@zundra/protocol/records/browser";
import type { ComputerHandover } from "@zundra/protocol/records/computer";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { Browser } from "../browser/browser.ts";
import { agentsPage } from "../browser/browser-tabs.ts";
import type { Canvas } from "../canvas/canvas.ts";
import type { Chats } from "../chats/chats.ts";
import { keepUnchanged } from "../keep-unchanged.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { browserHandoverTarget, isThisComputer } from "./handover-target.ts";

interface HandoversOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  canvas: Pick<Canvas, "openCanvas">;
  chats: Pick<Chats, "selectChat">;
  browser: Pick<Browser, "tabOf">;
}

const mostKept = 100;

/** The agent in that tab goes on once its user has done something. */
export const waitsForUser = (
  { browserHandovers }: Pick<WorkspaceSnapshot, "browserHandovers">,
  tabId: string,
): boolean => browserHandovers.some((handover) => handover.tabId === tabId && !handover.resolved);

/** An answer that was given is not taken back by older news. */
function merge<Handover extends { id: string; resolved?: HandoverDecision | undefined }>(
  before: readonly Handover[],
  told: readonly Handover[],
): readonly Handover[] {
  const known = new Map(before.map((handover) => [handover.id, handover]));
  for (const handover of told) {
    const { resolved = handover.resolved } = known.get(handover.id) ?? {};
    known.set(handover.id, { ...handover, ...(resolved && { resolved }) });
  }
  return keepUnchanged(before, [...known.values()].slice(-mostKept));
}

/** Steps that agents leave to the user: signing in, paying, a yes to what can't be undone. */
export class Handovers {
  readonly #options: HandoversOptions;

  constructor(options: HandoversOptions) {
    this.#options = options;
  }

  /** A page of the open chat that begins to wait is shown. */
  readonly syncBrowserHandovers = (told: readonly BrowserHandover[]): void => {
    const { state } = this.#options;
    const { browserHandovers: before, selected } = state.getSnapshot();
    const browserHandovers = merge(before, told);
    if (browserHandovers === before) return;
    state.commit({ browserHandovers });
    const isKnown = (id: string) => before.some((handover) => handover.id === id);
    const next = told.find(
      ({ id, chatId, resolved }) => !resolved && chatId === selected && !isKnown(id),
    );
    if (next) this.revealBrowserHandover(next, true).catch(() => undefined);
  };

  readonly syncComputerHandovers = (told: readonly ComputerHandover[]): void => {
    const { state } = this.#options;
    const { computerHandovers: before } = state.getSnapshot();
    const computerHandovers = merge(before, told);
    if (computerHandovers !== before) state.commit({ computerHandovers });
  };

  /** False when the page isn't on this device, or waits no longer. */
  readonly revealBrowserHandover = async (
    handover: BrowserHandover,
    isAutomatic = false,
  ): Promise<boolean> => {
    const { api, state, canvas, browser } = this.#options;
    const { id, chatId, tabId, resolved } = handover;
    if (!api || resolved) return false;
    // Another window that shows the chat has the page, and comes forward only for who asks for it.
    if (isAutomatic && !browser.tabOf(tabId)) return false;
    const isSameAccount = state.noteAccount();
    const isShown = () => isSameAccount() && state.getSnapshot().selected === chatId;
    const target = await browserHandoverTarget(api, handover);
    const known = state.getSnapshot().browserHandovers.find((other) => other.id === id);
    if (!isShown() || known?.resolved) return false;
    if (target === "extension" && !isAutomatic) {
      return (await api.browserExtension?.revealHandover(chatId, id)) === true;
    }
    if (target !== "native") return false;
    const isRevealed = await api.browser?.revealHandover?.(chatId, id);
    if (!isRevealed || !isShown()) return false;
    // Another window that has the page has come forward.
    if (browser.tabOf(tabId)) canvas.openCanvas(pageOf(handover), "preview", isAutomatic);
    return true;
  };

  /** Another window shows the chat, too, and its user wants the page, which is here. */
  readonly tabAskedFor = async ({ id }: { id: string }): Promise<void> => {
    const { state, canvas, chats } = this.#options;
    const isMeant = ({ tabId, resolved }: BrowserHandover) => tabId === id && !resolved;
    const handover = state.getSnapshot().browserHandovers.find(isMeant);
    if (!handover) return;
    const { chatId } = handover;
    if (state.getSnapshot().selected !== chatId) await chats.selectChat(chatId);
    if (state.getSnapshot().selected === chatId) canvas.openCanvas(pageOf(handover), "preview");
  };

  /** False when the step isn't done yet, or nobody waits for it any more. */
  readonly answerBrowserHandover = async (
    id: string,
    decision: HandoverDecision,
  ): Promise<boolean> => {
    const { api, state } = this.#options;
    const { browserHandovers, selected } = state.getSnapshot();
    const handover = browserHandovers.find((other) => other.id === id);
    if (!api || handover?.chatId !== selected) return false;
    const isSameAccount = state.noteAccount();
    const { browserHandovers: elsewhere, browser: here } = api;
    const isAccepted = await answer({ api, handover, decision, elsewhere, here });
    if (isAccepted && isSameAccount()) {
      this.syncBrowserHandovers([{ ...handover, resolved: decision }]);
    }
    return isAccepted;
  };

  readonly answerComputerHandover = async (
    id: string,
    decision: HandoverDecision,
  ): Promise<boolean> => {
    const { api, state } = this.#options;
    const { computerHandovers, selected } = state.getSnapshot();
    const handover = computerHandovers.find((other) => other.id === id);
    if (!api || handover?.chatId !== selected) return false;
    const isSameAccount = state.noteAccount();
    const { computerHandovers: elsewhere, computer: here } = api;
    const isAccepted = await answer({ api, handover, decision, elsewhere, here });
    if (isAccepted && isSameAccount()) {
      this.syncComputerHandovers([{ ...handover, resolved: decision }]);
    }
    return isAccepted;
  };
}

const pageOf = ({ tabId, url, chatId, turnId }: BrowserHandover): CanvasItem => ({
  ...agentsPage(tabId, url, chatId),
  turnId,
});

type Answer<Result> = (chatId: string, id: string, decision: HandoverDecision) => Promise<Result>;

interface Answering {
  api: WorkspaceApi;
  handover: { id: string; chatId: string; deviceId?: string | undefined };
  decision: HandoverDecision;
  elsewhere: { answer: Answer<{ accepted: boolean }> } | undefined;
  here: { answerHandover?: Answer<boolean> } | undefined;
}

/** The device that asks has the last word. */
async function answer(answering: Answering): Promise<boolean> {
  const { api, handover, decision, elsewhere, here } = answering;
  const { id, chatId, deviceId } = handover;
  if (elsewhere && !(await isThisComputer(api, deviceId))) {
    return (await elsewhere.answer(chatId, id, decision)).accepted;
  }
  return (await here?.answerHandover?.(chatId, id, decision)) === true;
}
